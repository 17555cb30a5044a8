import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, readdirSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { serializeError } from '@tesselwick/shared/serialize-error.ts'
import { captureFor, captureServerException } from '../../base/capture-exception.ts'
import { captureWindowException, startExceptionCapture } from './capture.ts'
import { collapseEvent } from './exception-store.ts'
import { ExceptionEventSchema, type ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'
import { createExceptionStore, listExceptionEvents, storeExceptionEvent } from './exception-store.ts'

const app = { channel: 'stable', flavor: 'local', packaged: false, version: '1.2.3' }
const newFolder = () => mkdtempSync(path.join(tmpdir(), 'exceptions-'))
const userDataDir = newFolder()
let isOnline = true
beforeEach(() => startExceptionCapture({ userDataDir, app, platformApiAnswers: () => isOnline }))
afterEach(() => void (isOnline = true))
const last = () => listExceptionEvents().at(-1)

/** Runs a separate main process on a user-data folder until it ends. */
function runProcess(folder: string, script: string) {
  const start = `
    import { captureServerException } from './main/base/capture-exception.ts'
    import { startExceptionCapture } from './main/diagnostics/exceptions/capture.ts'
    import { watchUncaughtErrors } from './main/diagnostics/exceptions/uncaught.ts'
    startExceptionCapture({ userDataDir: ${JSON.stringify(folder)}, app: ${JSON.stringify(app)} })
    watchUncaughtErrors()`
  const cwd = path.resolve(import.meta.dirname, '../../..')
  return spawnSync(process.execPath, ['--input-type=module-typescript', '-e', start + script], { cwd, encoding: 'utf8', timeout: 20_000 })
}

test('errors captured before the process was killed are there afterwards, once and with their count', () => {
  const folder = newFolder()
  const killed = `
    captureServerException(new Error('before the end'))
    captureServerException(new TypeError('just before'))
    process.kill(process.pid, 'SIGKILL')`
  for (let runs = 0; runs < 2; runs++) expect(runProcess(folder, killed)).toMatchObject({ signal: 'SIGKILL', stderr: '' })
  const store = createExceptionStore(path.join(folder, 'diagnostics'))
  expect(store.list().map(({ count, exceptions }) => [count, exceptions[0].value])).toEqual([
    [2, 'before the end'],
    [2, 'just before'],
  ])
  expect(createExceptionStore(path.join(folder, 'diagnostics')).list()).toEqual(store.list())
})

test('an uncaught error ends the process and is recorded, but an unhandled rejection does not end it', () => {
  const folder = newFolder()
  const result = runProcess(
    folder,
    `
    Promise.reject(new Error('forgotten'))
    setTimeout(() => { throw new RangeError('the end') }, 20)
    setTimeout(() => console.log('still here'), 1000)`,
  )
  expect(result).toMatchObject({ status: 1, stdout: '' })
  const record = ExceptionEventSchema.parse(JSON.parse(readFileSync(path.join(folder, 'crash-record.json'), 'utf8')))
  expect(record).toMatchObject({ handled: false, exceptions: [{ type: 'RangeError', value: 'the end' }] })
  const stored = createExceptionStore(path.join(folder, 'diagnostics')).list()
  expect(stored.map(({ mechanism, exceptions }) => [mechanism, exceptions[0].value])).toEqual([
    ['onunhandledrejection', 'forgotten'],
    ['onerror', 'the end'],
  ])
})

test('a thousand equal errors are one event with a count, and delay nothing', () => {
  const before = process.threadCpuUsage()
  for (let i = 0; i < 1000; i++) captureServerException(new Error(`try ${i} failed`), { area: 'flood' })
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(3000)
  expect(listExceptionEvents().filter(({ area }) => area === 'flood')).toMatchObject([
    { count: 1000, exceptions: [{ value: 'try 999 failed' }] },
  ])
  expect(readFileSync(path.join(userDataDir, 'diagnostics/exceptions.recent.jsonl'), 'utf8').split('\n').length).toBeLessThan(100)
})

test('an event says where it happened and in what environment', () => {
  captureFor('ai-gateway')(new Error('mine'), { chatId: 'c1', data: { at: `${homedir()}/x` } })
  expect(last()).toMatchObject({
    area: 'ai-gateway',
    context: { chatId: 'c1' },
    contexts: { app, runtime: { node: process.versions.node } },
    data: { at: '~/x' },
    process: 'main',
  })
})

const throwing = () => {
  throw new Error('hostile')
}
const capturing = {
  get name(): string {
    captureServerException(capturing)
    return 'again'
  },
}
const endless = (): object => ({ toJSON: endless })

test.each([
  ['getters that throw', Object.defineProperty(new Error('x'), 'message', { get: throwing })],
  ['a proxy that refuses everything', new Proxy(new Error('x'), { get: throwing, ownKeys: throwing, getPrototypeOf: throwing })],
  ['a getter that captures again', capturing],
  ['a JSON form without end', Object.assign(new Error('x'), endless())],
  ['nothing at all', undefined],
])('capturing %s neither throws nor loops', (_name, thrown) => {
  const before = listExceptionEvents().reduce((sum, { count }) => sum + count, 0)
  expect(captureServerException(thrown, { area: 'hostile', data: thrown })).toBeUndefined()
  expect(listExceptionEvents().reduce((sum, { count }) => sum + count, 0)).toBe(before + 1)
})

test('network errors are dropped while the platform cannot be reached, but never those of a window', () => {
  const failure = Object.assign(new Error('getaddrinfo'), { code: 'ENOTFOUND', name: 'TimeoutError' })
  isOnline = false
  captureServerException(failure, { area: 'offline' })
  expect(last()?.area).not.toBe('offline')
  const answer = captureWindowException({ error: serializeError(failure), context: { area: 'offline' } })
  expect(answer).toEqual({ fingerprint: last()?.fingerprint, id: last()?.id })
  expect(last()).toMatchObject({ area: 'offline', process: 'renderer' })
  isOnline = true
  captureServerException(failure, { area: 'online' })
  expect(last()?.area).toBe('online')
  expect(captureWindowException({ context: {} })).toBeNull()
  expect(captureWindowException({ error: serializeError('words') })).not.toBeNull()
  expect(last()?.area).toBe('window')
})

test('each problem is stored once in its latest form, with the most recent one last', () => {
  const event = (fingerprint: string, lastAt: number) =>
    ({ fingerprint, id: `${fingerprint}${lastAt}`, count: 1, firstAt: lastAt, lastAt }) as ExceptionEvent
  const stored = [event('a', 1), event('b', 2), event('a', 3)].reduce<ExceptionEvent[]>((held, each) => collapseEvent(held, each), [])
  expect(stored).toMatchObject([{ id: 'b2' }, { id: 'a3', count: 2, firstAt: 1, lastAt: 3 }])
  expect(collapseEvent(stored, event('c', 4), 2).map(({ id }) => id)).toEqual(['a3', 'c4'])
})

test('an event that is already stored is not counted again', () => {
  captureServerException(new Error('known'), { area: 'once' })
  const event = last()!
  storeExceptionEvent(event, { once: true })
  expect(last()?.count).toBe(event.count)
  storeExceptionEvent({ ...event, lastAt: event.lastAt + 1 }, { once: true })
  expect(last()?.count).toBe(event.count * 2)
})

test('a damaged store starts empty, and the next problem is saved', () => {
  const folder = newFolder()
  writeFileSync(path.join(folder, 'exceptions.json'), '{"events": [{')
  const recent = path.join(folder, 'exceptions.recent.jsonl')
  writeFileSync(recent, '{"torn'.repeat(1.4e6))
  const store = createExceptionStore(folder)
  expect(store.list()).toEqual([])
  captureServerException(new Error('next'))
  store.record(last()!)
  expect(existsSync(recent)).toBe(false)
  store.flush()
  expect(createExceptionStore(folder).list()).toHaveLength(1)
  expect(readdirSync(folder).some((name) => name.startsWith('exceptions.json.unreadable-'))).toBe(true)
})
