/*
 * Checks that recording a fault causes no further trouble: failed reports and writes, repeated
 * faults, hung windows and ended processes go through a gate, and the log and the stored events
 * are compared. The capture environment is set before any test builds an event. Each test creates
 * its own gate, so limits used up in one don't affect another. No test empties the store, so
 * events are picked out by mechanism.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { beforeEach, expect, test } from 'vitest'
import { addLogTransport, logger } from '../../base/logger.ts'
import { buildMainExceptionEvent } from '../exceptions/capture.ts'
import { setCaptureEnvironment } from '../exceptions/environment.ts'
import { listExceptionEvents } from '../exceptions/exception-store.ts'
import { createFaultGate } from './fault-gate.ts'
import { logProcessGone } from './process-gone.ts'
import { watchUnresponsive } from './unresponsive.ts'

setCaptureEnvironment({
  userDataDir: mkdtempSync(path.join(tmpdir(), 'faults-')),
  app: { channel: 'stable', flavor: 'local', packaged: true, version: '1.0.0' },
})
const lines: string[] = []
addLogTransport({ name: 'test', level: 'info', write: ({ data }) => void lines.push(String(data[0])) })
beforeEach(() => void lines.splice(0))

test('a failed report, or a failed write, is logged once and never reported', async () => {
  const gate = createFaultGate()
  const reported: unknown[] = []
  const failing = (error: unknown) =>
    gate.handle(error, async () => {
      reported.push(error)
      // AsyncLocalStorage carries the gate's mark across this await, so the nested call is still
      // recognized as part of a report.
      await Promise.resolve()
      // Errors that come later belong to the report too.
      gate.handle(new Error('while reporting'), () => reported.push('again'))
      // The gate catches this rejection; otherwise it would be an unhandled one and fail the test
      // run.
      throw new Error('the report itself')
    })
  // The gate registers a silent transport under this same name once output is broken, so 'later'
  // must not arrive here.
  addLogTransport({ name: 'console', level: 'error', write: () => void lines.push('on the console') })
  const full = Object.assign(new Error('No room'), { code: 'ENOSPC' })
  const closed = Object.assign(new Error('Nobody reads'), { code: 'EPIPE' })
  for (const error of ['one', 'two']) expect(() => failing(error)).not.toThrow()
  await new Promise(setImmediate)
  // One counter covers the write failures: the first ENOSPC is logged, the second and the EPIPE
  // aren't, although the codes differ.
  for (const error of [full, full, closed]) gate.handle(error, () => reported.push(error))
  logger.error('later')
  expect(reported).toEqual(['one', 'two'])
  expect(lines).toEqual([
    'Reporting an error raised another; it and any more like it are left out',
    'A write failed with ENOSPC; later ones are left out',
    'later',
  ])
})

test('one fault does not fill a record, and skipped ones are counted with the next', () => {
  const gate = createFaultGate()
  const event = buildMainExceptionEvent(new Error('Again'))
  // Three of the ten are admitted and seven suppressed. An hour later the ten-minute interval is
  // over, so the next event's count is 1 + 7 = 8.
  const admitted = Array.from({ length: 10 }, () => gate.admit(event, 1000)).filter(Boolean)
  expect(admitted).toHaveLength(3)
  expect(gate.admit(event, 1000 + 3_600_000)?.count).toBe(8)
})

test('a window that hangs is recorded once for each hang, with the code that is running', async () => {
  const window = await createMemoryDesktop().windows.open({ bootValues: {} })
  watchUnresponsive(createFaultGate(), window)
  // The first call sets the watcher's flag, and the other four are ignored until the window
  // answers.
  for (let told = 0; told < 5; told++) window.hang('at countForLong (https://app.example/index.js:3:14)')
  window.answerAgain()
  window.hang()
  const [first, second] = listExceptionEvents().filter(({ mechanism }) => mechanism === 'unresponsive')
  expect([first, second].map(({ count, handled, level }) => [count, handled, level])).toEqual([
    [1, false, 'error'],
    [1, false, 'error'],
  ])
  expect(first.exceptions[0]).toMatchObject({ type: 'RendererUnresponsive', frames: [{ function: 'countForLong', lineno: 3 }] })
  expect(first.data).toMatchObject({ stackMs: 0, webContents: window.id })
  expect(lines.map((line) => line.split('\n').at(-1))).toEqual([
    'at countForLong (https://app.example/index.js:3:14)',
    'RendererUnresponsive: A window stopped responding (the page gave no script stack)',
  ])
})

test('a process that crashed is a fault, but one that the system stopped is not', () => {
  const gate = createFaultGate()
  const gone = (reason: string, exitCode: number) =>
    logProcessGone(gate, { reason, exitCode }, { line: `${reason} ${exitCode}`, type: 'PageGone', value: 'A page’s process ended' })
  // SIGTERM's number, or code 1 on Windows, counts as a termination, which is logged without going
  // through the gate.
  gone('killed', process.platform === 'win32' ? 1 : 15)
  expect(listExceptionEvents().filter(({ mechanism }) => mechanism === 'process-gone')).toEqual([])
  for (let times = 0; times < 5; times++) gone('oom', 9)
  expect(listExceptionEvents().filter(({ mechanism }) => mechanism === 'process-gone')).toMatchObject([
    { count: 3, level: 'fatal', data: { exitCode: 9, reason: 'oom' }, exceptions: [{ type: 'PageGone' }] },
  ])
  // One line for the termination and three for the admitted faults; the two beyond the limit
  // aren't logged either.
  expect(lines).toHaveLength(4)
})
