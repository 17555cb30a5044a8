/*
 * Checks what happens to a command that outlives its call: a run is started, promoted to a
 * background process with a log file, read in pieces, and then ends or is stopped. Some tests
 * start real programs through `startProgram`; others use `startRun`, where a promise of the test
 * stands in for the program and decides when and how it ends. A run has to be promoted before
 * `read` or a kill can find it, since both look it up by session and id. The record outlives the
 * process, so most tests compare three views of it: the returned info, the pending output and the
 * log on disk.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, openSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { call } from '@orpc/server'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProcedureContext } from '../../../base/procedures.ts'
import { publisher } from '../../../base/publisher.ts'
import { backgroundProcesses } from '../../procedures.ts'
import { openChat, startProgram } from '../launch-program.fixture.ts'
import { FORCE_EXIT_MS, GRACEFUL_EXIT_MS, SubprocessTreeTerminationError } from '../process-trees.ts'
import { processExists } from '../signals.ts'
import { killBackgroundProcess, promoteBackgroundProcess, readBackgroundProcess, TERMINATION_GRACE_MS } from './background-processes.ts'
import { PENDING_OUTPUT_CAP_BYTES, startBackgroundRun, type BackgroundRun, type RunAnswer } from './background-run.ts'
import { BoundedLogWriter } from './bounded-log-writer.ts'
import { forgetCommandsEndedByQuit, noteRunningCommands, readCommandsEndedByQuit } from './ended-by-quit.ts'
import { handOverBackgroundProcesses, listBackgroundProcesses, unreportedBackgroundProcesses } from './registry.ts'
import {
  killChatBackgroundProcesses,
  killSessionBackgroundProcesses,
  listChatBackgroundProcesses,
  stopRunningProcesses,
} from './session-processes.ts'

/**
 * Replaced before each test. The helpers below read it when they are called, so they always work
 * on the current chat.
 */
let chat: ReturnType<typeof openChat>
beforeEach(() => {
  chat = openChat()
})
afterEach(async () => {
  // Must come first: one test leaves fake timers in place, and stopping a process waits with a
  // time limit that would then never run out.
  vi.useRealTimers()
  await killChatBackgroundProcesses(chat.chatId)
  chat.close()
})

/**
 * Throws the real error if promotion is refused, so that a test fails there and not later on a
 * missing id. A test that expects a refusal calls `promoteBackgroundProcess` itself.
 */
function promote(handle: BackgroundRun) {
  const promoted = promoteBackgroundProcess({ ...chat, handle })
  if (!promoted.ok) throw promoted.error
  return promoted.value
}
const logOf = (id: string) => readFileSync(path.join(chat.toolOutput, `${id}.log`), 'utf8')
/**
 * For a process that ends, `waitMs` is only an upper limit, because the end cuts the wait short.
 * While it keeps running, a read takes the full time even if output is already there.
 */
const read = (id: string, waitMs = 5000) => readBackgroundProcess({ id, sessionId: chat.sessionId, waitMs })
/** A run that calls a function of the test and starts no program. */
const startRun = (run: (signal: AbortSignal) => Promise<RunAnswer>) => startBackgroundRun({ command: 'work', run })
/**
 * Work that never finishes by itself: it only rejects once the signal aborts, so the process stays
 * running until the test stops it.
 */
const untilStopped = (signal: AbortSignal) =>
  new Promise<never>((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(new Error('stopped')))
  })

test('a background program’s output is completely accounted for, and the log contains all of it', async () => {
  // These are 9×2 + 90×3 + 900×4 + 9,000×5 + 40,001×6 = 288,894 bytes. A single read shows at most
  // 26 KiB, so reads may have to omit something, while the log's 20 MiB hold everything.
  const numbers = `${Array.from({ length: 50_000 }, (_line, index) => index + 1).join('\n')}\n`
  const handle = startProgram('sh', ['-c', 'seq 1 20000; sleep 0.3; seq 20001 35000; sleep 0.3; seq 35001 50000'])
  // Some output has to exist before the promotion, because that part reaches the log by another
  // way: it is copied from the buffer, and only later output comes through the chunk listener.
  await vi.waitFor(() => expect(handle.buffer.totalBytes).toBeGreaterThan(0))
  const promoted = promote(handle)
  const { id } = promoted
  const first = handle.buffer.drain()
  let accounted = Buffer.byteLength(first.text) + first.omittedBytes
  expect(numbers.startsWith(first.text)).toBe(true)

  let info = promoted
  // The read that first reports an end has drained the buffer in the same step as it saw the new
  // status, so no output can be left behind when the loop stops.
  while (info.status === 'running') {
    const next = (await read(id, 150))!
    info = next.info
    // The marker is not output of the program, and the bytes it stands for are already in
    // `omittedBytes`. Counting it too would make the sum too large.
    const shown = next.output.replace(/\n\[\.\.\. \d+ bytes omitted \.\.\.\]\n/, '')
    accounted += Buffer.byteLength(shown) + next.omittedBytes
  }
  expect(info).toMatchObject({ status: 'exited', exitCode: 0 })
  expect(accounted).toBe(Buffer.byteLength(numbers))
  expect(logOf(id)).toBe(numbers)
  expect(await read(id)).toMatchObject({ output: '', omittedBytes: 0 })
})

test('an endless output takes limited memory, and its reader gets the newest part and the size of the rest', async () => {
  const handle = startProgram('yes', ['a line of some length'])
  // The buffer keeps at most one cap of text. With more than five caps written, more than four
  // must have been dropped, which is what the read below has to report.
  await vi.waitFor(() => expect(handle.buffer.totalBytes).toBeGreaterThan(5 * PENDING_OUTPUT_CAP_BYTES))
  expect(Buffer.byteLength(handle.buffer.snapshot())).toBeLessThanOrEqual(PENDING_OUTPUT_CAP_BYTES)
  const { id } = promote(handle)
  // With a wait of 0, the read drains once and returns, although the program never stops writing.
  expect((await read(id, 0))!.omittedBytes).toBeGreaterThan(4 * PENDING_OUTPUT_CAP_BYTES)
  expect(await killBackgroundProcess({ by: 'agent', id, sessionId: chat.sessionId })).toMatchObject({ terminationConfirmed: true })
  expect(logOf(id)).toMatch(/^\[\d+ bytes of the beginning are missing here\]\n/)
})

test('stopping a program ends all its child processes, and is reported once they are gone', async () => {
  // Gives the `sleep` calls an argument of their own, so that `ps` finds only the programs of this
  // test. With process id 1234 it is `sleep 91234`.
  const mark = String(90_000 + process.pid)
  // The children inherit the ignored TERM signal, so a polite request ends none of them and the
  // stop has to use force.
  const { id } = promote(startProgram('sh', ['-c', `trap "" TERM; sleep ${mark} & sleep ${mark}`]))
  const running = () =>
    execFileSync('ps', ['-A', '-o', 'stat=,args='])
      .toString()
      .split('\n')
      .filter((line) => line.endsWith(`sleep ${mark}`) && !line.startsWith('Z'))
  // Three, because the command line of the shell itself also ends with this `sleep`. Stopping
  // before all of them run would prove nothing about the children.
  await vi.waitFor(() => expect(running()).toHaveLength(3))
  const stops = await stopRunningProcesses({ by: 'user', sessionId: chat.sessionId })
  expect(stops).toMatchObject([{ process: { id, status: 'running' }, killed: { stoppedByThisCall: true, terminationConfirmed: true } }])
  expect(running()).toEqual([])
  expect(listBackgroundProcesses(chat.sessionId)).toMatchObject([{ status: 'killed', stoppedBy: 'user', pids: [] }])
  expect(unreportedBackgroundProcesses(chat.sessionId)).toEqual([])
  // A second stop finds the process no longer running, so it changes nothing and the first stopper
  // stays on record.
  const again = await killBackgroundProcess({ by: 'agent', id, sessionId: chat.sessionId })
  expect(again).toMatchObject({ stoppedByThisCall: false, terminationConfirmed: true, info: { stoppedBy: 'user' } })
})

test('a file or link in place of the next log is never written to, and numbers continue after a restart', async () => {
  const secret = path.join(chat.root, 'secret')
  writeFileSync(secret, 'mine')
  writeFileSync(path.join(chat.toolOutput, 'bg_7.log'), 'older')
  // Neither this file nor the next may affect the numbering: this number is too large to be
  // counted on exactly, and the other file is not a log. After `bg_7.log` the next id is therefore
  // `bg_8`.
  writeFileSync(path.join(chat.toolOutput, 'bg_99999999999999999999.log'), '')
  writeFileSync(path.join(chat.toolOutput, 'bg_12.txt'), '')
  expect(promote(startRun(untilStopped)).id).toBe('bg_8')
  symlinkSync(secret, path.join(chat.toolOutput, 'bg_9.log'))
  // This link points to nothing. A check that follows links would take the name for free, and
  // opening it could create the target. Both links must be skipped, which leads to `bg_11`.
  symlinkSync(path.join(chat.root, 'made'), path.join(chat.toolOutput, 'bg_10.log'))
  const { id } = promote(startRun(async () => ({ exitCode: 3, output: 'done' })))
  expect(id).toBe('bg_11')
  expect(await read(id)).toMatchObject({ output: 'done\n', info: { status: 'failed', exitCode: 3 } })
  expect([logOf(id), readFileSync(secret, 'utf8')]).toEqual(['done\n', 'mine'])
  expect(() => readFileSync(path.join(chat.root, 'made'))).toThrow('ENOENT')
})

test('a run whose log cannot be opened is not registered, and its caller still has to stop it', async () => {
  rmSync(chat.toolOutput, { recursive: true })
  // The folder itself is now a link, which is refused even though its target is a real folder.
  symlinkSync(chat.root, chat.toolOutput)
  const caller = new AbortController()
  const handle = startBackgroundRun({ callerSignal: caller.signal, command: 'work', run: untilStopped })
  const promoted = promoteBackgroundProcess({ ...chat, handle })
  expect(promoted).toMatchObject({
    ok: false,
    error: { message: expect.stringMatching(/^Could not open a log file for the background process: ELOOP/) },
  })
  expect(listBackgroundProcesses(chat.sessionId)).toEqual([])
  // The failed promotion returned before `detachCaller`, so the caller's signal still reaches the
  // run. The text of the rejection is not passed on, since a requested stop is no error.
  caller.abort()
  expect(await handle.completion).toEqual({ kind: 'error', errorMessage: '', terminationConfirmed: true })
})

// Needs a Node process of its own, because the exit of the app is what ends the program. The
// script exits only in the callback of the write, so that the process id has been written out by
// then.
test('programs started by the app end with it', async () => {
  const fixture = path.resolve(import.meta.dirname, '../launch-program.fixture.ts')
  const script = `import { startProgram } from ${JSON.stringify(fixture)}
    const run = startProgram('sleep', ['99'])
    await run.started
    process.stdout.write(String([...run.pids().running][0]), () => process.exit())`
  const pid = Number(execFileSync(process.execPath, ['--input-type=module', '-e', script], { encoding: 'utf8' }))
  // Empty output would become 0 and other text `NaN`; neither may go on to the check below, which
  // could then pass without a program.
  expect(pid).toBeGreaterThan(1)
  await vi.waitFor(() => expect(processExists(pid)).toBe(false))
})

test('a window sees a chat’s background programs, can stop them, and is told about the change', async () => {
  const context = { context: {} as ProcedureContext }
  const ask = { id: chat.chatId }
  const { id } = promote(startRun(untilStopped))
  const changes = await call(backgroundProcesses.events.changed, ask, context)
  // The first revision has to be taken before the stop, as it is what the later one is compared
  // with.
  const before = (await changes.next()).value!.revision
  expect(await call(backgroundProcesses.list, ask, context)).toMatchObject([{ id, sessionId: chat.sessionId, command: 'work' }])
  await call(backgroundProcesses.stop, { ...ask, processId: id }, context)
  expect((await changes.next()).value!.revision).toBeGreaterThan(before)
  await changes.return(undefined)
  expect(await call(backgroundProcesses.list, ask, context)).toEqual([])
  expect(await call(backgroundProcesses.ended, ask, context)).toMatchObject([
    { id, status: 'killed', stoppedBy: 'user', ranMs: expect.any(Number) },
  ])
})

test('after a quit or a crash, a chat still knows which commands ended with the app, and what they had printed', async () => {
  const context = { context: {} as ProcedureContext }
  const ask = { id: chat.chatId }
  const userDataDir = path.dirname(chat.toolOutput)
  const stopNoting = noteRunningCommands(userDataDir)
  const { id } = promote(startRun(untilStopped))
  // Written straight to the file, as if the program had printed it, because this run has no output
  // of its own.
  appendFileSync(path.join(chat.toolOutput, `${id}.log`), 'song 1\n')
  const finished = promote(startRun(async () => ({ exitCode: 0, output: '' }) as RunAnswer))
  await read(finished.id)
  // The noting has to end before the kill, which plays the part of the app's end here. The command
  // must stay noted as running.
  stopNoting()
  await killChatBackgroundProcesses(chat.chatId)
  // The kill also removed the records, so whatever `ended` and `output` return from here on comes
  // from the notes and the log file.
  expect(await call(backgroundProcesses.ended, ask, context)).toEqual([])
  await readCommandsEndedByQuit(userDataDir)
  expect(await call(backgroundProcesses.ended, ask, context)).toMatchObject([{ id, sessionId: chat.sessionId, isEndedByQuit: true }])
  expect(await call(backgroundProcesses.output, { ...ask, processId: id }, context)).toEqual({ text: 'song 1\n' })
  forgetCommandsEndedByQuit(chat.chatId)
  expect(await call(backgroundProcesses.ended, ask, context)).toEqual([])
})

// Each case gives the streamed text, the shell's final output and what a reader should get. If the
// final output only repeats the stream, nothing is added; if it goes on, just the rest is, such as
// `note` in the last case. If the two don't fit together, as with `one` and `1`, the final output
// follows under a marker.
test.each([
  ['nothing streamed', '', 'done', 'done\n'],
  ['the shell says the same', 'done\n', 'done', 'done\n'],
  ['a bar drawn over and over', '10%\r90%\rdone\n', 'done\n', '10%\r90%\rdone\n'],
  [
    'a pipeline took it all',
    'taken\n',
    '',
    'taken\n[final shell output was empty; earlier live subprocess output was consumed or redirected by the shell]\n',
  ],
  ['a pipeline made something else of it', 'one\n', '1', 'one\n[final shell output]\n1\n'],
  [
    'long, and cut at the end',
    'line\n'.repeat(1_000_000),
    'line\n'.repeat(900_000),
    'line\n'.repeat(1_000_000).slice(-PENDING_OUTPUT_CAP_BYTES),
  ],
  ['errors stood between the lines', 'one\nbad\ntwo\n', 'one\ntwo\n\nbad\n', 'one\nbad\ntwo\n'],
  ['the shell has more to say', 'one\nbad\ntwo', 'one\ntwo\n\nbad\nnote', 'one\nbad\ntwo\nnote\n'],
])('the final output is shown if it adds to what was streamed: %s', async (_case, streamed, output, expected) => {
  const handle = startRun(async () => {
    const { currentShellOutputSink } = await import('../../output/current-sink.ts')
    if (streamed) await currentShellOutputSink()?.(streamed)
    return { exitCode: 0, output }
  })
  promote(handle)
  await handle.completion
  await sleep(0)
  // The buffer is compared and not the log, because the log gets an additional line break before a
  // bracketed marker.
  expect(handle.buffer.drain().text).toBe(expected)
})

test('a program that writes more than anybody reads is slowed down, so that the app stays responsive', async () => {
  // Exactly 1,000,000 bytes, so the loop writes 52 MB that nobody reads. The run is never
  // promoted, so the delay can't come from writing a log.
  const piece = 'x'.repeat(999_999).concat('\n')
  let lastTook = 0
  const handle = startRun(async () => {
    const { currentShellOutputSink } = await import('../../output/current-sink.ts')
    for (let written = 0; written < 52; written++) {
      const began = performance.now()
      await currentShellOutputSink()?.(piece)
      lastTook = performance.now() - began
    }
    return { exitCode: 0, output: '' }
  })
  await handle.completion
  expect(lastTook).toBeGreaterThan(200)
})

test('ended processes only use memory for what is still to be read', async () => {
  // The flag only affects contexts made after it is set, hence `gc` is taken from a new one.
  setFlagsFromString('--expose_gc')
  const collectGarbage = runInNewContext('gc') as () => void
  const held = () => process.memoryUsage().heapUsed + process.memoryUsage().external
  const before = held()
  for (let run = 0; run < 6; run++) {
    const handle = startRun(async () => ({ exitCode: 0, output: Buffer.alloc(10_000_000, 'line\n').toString('latin1') }))
    await read(promote(handle).id)
  }
  // Six outputs of 10 MB each would hold 60 MB, so the limit fails if three or more are kept.
  // Every attempt collects garbage before it measures.
  await expect.poll(() => (collectGarbage(), held() - before)).toBeLessThan(30_000_000)
})

test('a process that does not end in time counts as uncertain, until it ends after all', async () => {
  // A program that has to be killed by force uses up both of these waits. With a shorter grace
  // period it would count as uncertain although it was about to end.
  expect(TERMINATION_GRACE_MS).toBeGreaterThan(GRACEFUL_EXIT_MS + FORCE_EXIT_MS)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  let end = (_answer: RunAnswer) => {}
  const settled: string[] = []
  publisher.subscribe('backgroundProcess.settled', ({ status }) => settled.push(status))
  // This run ignores its signal and ends only when the test calls `end`.
  const { id } = promote(startRun(() => new Promise((resolve) => (end = resolve))))
  const killed = killBackgroundProcess({ by: 'agent', id, sessionId: chat.sessionId })
  await vi.advanceTimersByTimeAsync(TERMINATION_GRACE_MS)
  expect(await killed).toMatchObject({ terminationConfirmed: false, info: { status: 'termination-uncertain' } })
  expect(logOf(id)).toContain('it may still be running.')
  // The late end still replaces the uncertain state. It counts as killed despite exit code 0,
  // because a stop had been requested, and it is published as a second settlement.
  end({ exitCode: 0, output: '' })
  await vi.advanceTimersByTimeAsync(0)
  expect(listBackgroundProcesses(chat.sessionId)).toMatchObject([{ status: 'killed', exitCode: 0 }])
  expect(settled).toEqual(['termination-uncertain', 'killed'])
})

test('a run that reports surviving programs is never shown as stopped', async () => {
  // This run does end at once when stopped, so no time limit is involved: the kind of error alone
  // makes the state uncertain.
  const { id } = promote(startRun((signal) => untilStopped(signal).catch(() => Promise.reject(new SubprocessTreeTerminationError(42)))))
  const killed = await killBackgroundProcess({ by: 'user', id, sessionId: chat.sessionId })
  expect(killed).toMatchObject({ terminationConfirmed: false, info: { status: 'termination-uncertain' } })
})

test('a process that is handed over belongs to the other session, with the same id', async () => {
  const { id } = promote(startRun(untilStopped))
  const task = StoreId.newSessionId()
  // `bg_99` doesn't exist and must simply be passed over.
  handOverBackgroundProcesses({ from: chat.sessionId, ids: [id, 'bg_99'], to: task, toChatId: chat.chatId })
  expect(listBackgroundProcesses(chat.sessionId)).toEqual([])
  expect(listChatBackgroundProcesses(chat.chatId)).toMatchObject([{ id, sessionId: task, status: 'running' }])
  // Two stops at the same time must both finish, although they find the same process.
  await Promise.all([killSessionBackgroundProcesses(task), killSessionBackgroundProcesses(task)])
  expect(listChatBackgroundProcesses(chat.chatId)).toEqual([])
})

test('a log keeps the beginning and always the end, and says what is missing, and a full disk is reported, not thrown', async () => {
  const file = path.join(chat.root, 'log')
  const log = new BoundedLogWriter(openSync(file, 'w+'), 4000)
  let all = ''
  for (let count = 1; count <= 2000; count++) {
    // The euro sign takes three bytes, so a cut inside a character or a count of characters
    // instead of bytes would show up below. All lines together have 26,893 bytes, far above the
    // limit of 4,000.
    const line = `€ line ${count}\n`
    all += line
    await log.write(line)
    // The captured number becomes an element of its own: beginning, omitted bytes, end. Before the
    // limit is reached there is no marker, so the whole file is `head` and the defaults apply.
    const [head, omitted = '0', end = ''] = readFileSync(file, 'utf8').split(
      /\n\[(\d+) bytes omitted because this .* reached its size limit\]\n/,
    )
    // After every single write, the file must hold a true beginning, a true end and the newest
    // line in full.
    if (!all.startsWith(head) || !all.endsWith(end) || !(end || head).endsWith(line)) throw new Error(`Wrong after ${count} lines`)
    expect(Buffer.byteLength(head + end) + Number(omitted)).toBe(Buffer.byteLength(all))
    expect(log.omittedBytes).toBe(Number(omitted))
  }
  log.close()
  await log.closed
  expect(statSync(file).size).toBeLessThanOrEqual(4000)

  // On Linux, every write to this device fails as if the disk were full. The text of both failed
  // writes must remain available in `endOfMissing`.
  const full = new BoundedLogWriter(openSync('/dev/full', 'w'), 100)
  await full.write('a')
  await full.write('b')
  full.close()
  await full.closed
  expect(full.errorMessage).toBe('Could not write the background process log (ENOSPC).')
  expect(full.endOfMissing).toBe('ab')
})
