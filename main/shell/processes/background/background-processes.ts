import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { withLineEnd } from '@tesselwick/shared/with-line-end.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { currentCall } from '../../../base/turns/call-context.ts'
import { BoundedText } from '../../output/bounded-text.ts'
import type { BackgroundRun, RunOutcome } from './background-run.ts'
import { BoundedLogWriter } from './bounded-log-writer.ts'
import { openLogFile } from './log-file.ts'
import { nextStatus, toInfo, type BackgroundProcessInfo, type ProcessRecord, type ProcessStopper } from './process-record.ts'
import { addRecord, notify, publishChanged, publishSettled, processRecord } from './registry.ts'

/** The most output of a process that its log holds. */
const MAX_LOG_CONTENT_BYTES = 20 * 1024 * 1024
/** Together these are less than a call can show, so that nothing more is cut out of what was read. */
const READ_HEAD_BYTES = 8 * 1024
const READ_TAIL_BYTES = 18 * 1024
/** Longer than it takes to kill a process tree. Otherwise every program that ignores the request to end would count as still running. */
export const TERMINATION_GRACE_MS = 8000
/** The longest that a background process may run, counted from the start of its command. */
export const MAX_RUNNING_AGE_MS = 24 * 60 * 60 * 1000

/**
 * Turns a run that outlives its call into a background process. If its log can't be opened, the caller remains responsible for stopping the
 * run. Once detached, nothing would list it and nothing could end it.
 */
export function promoteBackgroundProcess(options: {
  chatId: ChatId
  sessionId: SessionId
  handle: BackgroundRun
}): Result<BackgroundProcessInfo> {
  const { chatId, sessionId, handle } = options
  const opened = openLogFile(chatId)
  if (!opened.ok) return fail(opened.error)
  const { id, descriptor, logFilePath } = opened.value

  const log = new BoundedLogWriter(descriptor, MAX_LOG_CONTENT_BYTES)
  const missing = handle.buffer.omittedBytesSoFar()
  if (missing) void log.write(`[${missing} bytes of the beginning are missing here]\n`)
  void log.write(handle.buffer.snapshot())

  const { changes: call } = currentCall()
  const record: ProcessRecord = {
    id,
    chatId,
    sessionId,
    handle,
    call,
    log,
    logFilePath,
    status: 'running',
    reported: false,
    waiters: new Set(),
  }
  record.ageTimer = setTimeout(
    () => void stopRecord(record, { reason: 'age' }),
    Math.max(0, handle.startedAt + MAX_RUNNING_AGE_MS - Date.now()),
  ).unref()
  addRecord(record)
  handle.setChunkListener(async (text) => {
    notify(record)
    await log.write(text)
  })
  void handle.completion.then((outcome) => {
    finish(record, outcome)
    // Free the memory: the record stays, and would keep the run and its output.
    if (outcome.kind === 'result') outcome.result.output = ''
  })
  handle.detachCaller()
  publishChanged(chatId)
  return ok(toInfo(record))
}

/**
 * The output of a process since the last read. Collects for all of `waitMs`, unless the process ends or the signal aborts. Undefined if the
 * session has no such process.
 */
export async function readBackgroundProcess(options: {
  id: string
  sessionId: SessionId
  signal?: AbortSignal
  waitMs: number
}): Promise<{ info: BackgroundProcessInfo; omittedBytes: number; output: string } | undefined> {
  const { id, sessionId, signal, waitMs } = options
  const record = processRecord(sessionId, id)
  if (!record) return undefined
  const deadline = performance.now() + waitMs
  const collected = new BoundedText(READ_HEAD_BYTES, READ_TAIL_BYTES)
  let omittedBytes = 0
  for (;;) {
    const pending = record.handle.buffer.drain()
    collected.write(pending.text)
    omittedBytes += pending.omittedBytes
    const left = deadline - performance.now()
    if (record.status !== 'running' || signal?.aborted || left <= 0) break
    await waitForChange(record, left, signal)
  }
  if (record.status !== 'running') {
    await record.log.closed
    record.reported = true
  }
  return { info: toInfo(record), omittedBytes: omittedBytes + collected.omittedBytes, output: collected.toString() }
}

export async function killBackgroundProcess(options: {
  by: ProcessStopper
  id: string
  sessionId: SessionId
}): Promise<KilledProcess | undefined> {
  const record = processRecord(options.sessionId, options.id)
  if (!record) return undefined
  const stoppedByThisCall = record.status === 'running'
  if (stoppedByThisCall) await stopRecord(record, { by: options.by })
  await record.log.closed
  record.reported = true
  return { info: toInfo(record), stoppedByThisCall, terminationConfirmed: record.status !== 'termination-uncertain' }
}

export type KilledProcess = { info: BackgroundProcessInfo; stoppedByThisCall: boolean; terminationConfirmed: boolean }

/**
 * Stops a process and waits until its programs are gone, since only then the ports that they use are free. If a program can't be ended,
 * doesn't keep the caller waiting: after a grace period, the state of the process counts as uncertain. Returns whether its end is
 * confirmed.
 */
export async function stopRecord(
  record: ProcessRecord,
  { by, reason = 'requested' }: { by?: ProcessStopper; reason?: ProcessRecord['stopReason'] },
): Promise<boolean> {
  if (record.status === 'running') {
    // The first one to stop it is recorded, even if its programs are still ending.
    if (!record.stopReason) {
      record.stopReason = reason
      if (by) record.stoppedBy = by
      record.handle.abort()
    }
    // Let the run report its own end first: it knows whether the programs are gone.
    if (!(await endsWithin(record.handle, TERMINATION_GRACE_MS))) {
      const errorMessage = `Did not exit within ${TERMINATION_GRACE_MS} ms of being stopped; it may still be running.`
      if (isRunning(record)) finish(record, { kind: 'error', errorMessage, terminationConfirmed: false })
    }
  }
  return record.status !== 'termination-uncertain'
}

/** Without this function, TypeScript would assume that the status is the same after a wait as before. */
const isRunning = (record: ProcessRecord) => record.status === 'running'

const endsWithin = ({ completion }: BackgroundRun, timeoutMs: number): Promise<boolean> =>
  withinTimeout(
    completion.then(() => true),
    timeoutMs,
    () => false,
  )

function finish(record: ProcessRecord, outcome: RunOutcome) {
  const status = nextStatus(record, outcome)
  if (!status) return
  if (record.status === 'running') {
    record.endedAt = Date.now()
    clearTimeout(record.ageTimer)
  }
  record.status = status
  if (outcome.kind === 'result') {
    record.exitCode = outcome.result.exitCode
    appendFinalOutput(record, outcome.result.output)
  } else if (outcome.errorMessage) {
    record.handle.buffer.write(`${outcome.errorMessage}\n`)
    void record.log.write(`${outcome.errorMessage}\n`)
  }
  record.log.close()
  notify(record)
  publishChanged(record.chatId)
  publishSettled(record, status)
}

/** Streamed output comes directly from the programs. With redirects and pipelines, the shell's own final output can differ. */
function appendFinalOutput({ handle, log }: ProcessRecord, output: string) {
  const more = handle.streamedGoesOnWith(output)
  if (more === '') return
  const addition = more
    ? withLineEnd(more)
    : output
      ? `[final shell output]\n${withLineEnd(output)}`
      : '[final shell output was empty; earlier live subprocess output was consumed or redirected by the shell]\n'
  handle.buffer.write(addition)
  void log.write(more ? addition : `\n${addition}`)
}

/** Waits for more output, a new state, the time limit or an abort, whichever comes first. */
function waitForChange(record: ProcessRecord, timeoutMs: number, signal?: AbortSignal): Promise<void> {
  if (record.status !== 'running' || record.handle.buffer.hasPending()) return Promise.resolve()
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', end)
      record.waiters.delete(end)
      resolve()
    }
    const timer = setTimeout(end, timeoutMs).unref()
    signal?.addEventListener('abort', end, { once: true })
    record.waiters.add(end)
  })
}
