import { setTimeout as sleep } from 'node:timers/promises'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { currentCall, withinCall } from '../../../base/turns/call-context.ts'
import { filterShellOutput, maskCredentials } from '../../output/filter-shell-output.ts'
import { FORCE_EXIT_MS, GRACEFUL_EXIT_MS, SubprocessTreeTerminationError, waitForProcessGroupExit } from '../process-trees.ts'
import { killTreeAtOnce } from '../signals.ts'
import { StreamedOutput } from './streamed-output.ts'
import { ChunkWindow } from '../../output/chunk-window.ts'

/** The most unread output to keep. Older output is in the log. */
export const PENDING_OUTPUT_CAP_BYTES = 1024 * 1024

/** More than anybody reads. Whatever a program writes after that is slowed down, or it would keep the app busy for as long as it runs. */
const FULL_SPEED_BYTES = 48 * 1024 * 1024
const PACE_BYTES_PER_MS = 4 * 1024

/** The minimum result of a run: its exit status and the shell's final output. */
export type RunAnswer = { exitCode: number; output: string }

export type RunOutcome<Answer extends RunAnswer = RunAnswer> =
  | { kind: 'result'; result: Answer }
  | {
      kind: 'error'
      /** Empty if the run failed because it was stopped. */
      errorMessage: string
      /** False if programs of the run may still be running. */
      terminationConfirmed: boolean
    }

/** A command that can continue after the call that started it. */
export type BackgroundRun<Answer extends RunAnswer = RunAnswer> = {
  command: string
  explanation?: string
  startedAt: number
  buffer: BackgroundOutputBuffer
  abort: () => void
  /** Whether the code that asks works for this run. */
  isCurrent: () => boolean
  /** Never rejects. */
  completion: Promise<RunOutcome<Answer>>
  /** After this, an abort of the caller's signal no longer stops the run. */
  detachCaller: () => void
  /** The part of the shell's final output that comes after everything streamed; undefined if the final output differs from that. */
  streamedGoesOnWith: (output: string) => string | undefined
  /** The ids of the processes that the run started. */
  pids: () => { running: ReadonlySet<number>; ended: ReadonlySet<number> }
  /** Also passes each new piece of output to the listener. The programs wait until it has been handled. */
  setChunkListener: (listener: (text: string) => void | Promise<void>) => void
  /** Resolves when the first program starts. */
  started: Promise<void>
}

/**
 * Starts a command. All its programs, however deeply nested, stream their output to the run and report their process ids. The run isn't
 * listed anywhere until it is promoted.
 */
export function startBackgroundRun<Answer extends RunAnswer>(options: {
  callerSignal?: AbortSignal
  command: string
  explanation?: string
  run: (signal: AbortSignal) => Promise<Answer>
}): BackgroundRun<Answer> {
  const { callerSignal, command, explanation, run } = options
  const buffer = new BackgroundOutputBuffer(PENDING_OUTPUT_CAP_BYTES)
  const streamed = new StreamedOutput()
  const running = new Set<number>()
  const ended = new Set<number>()
  const { promise: started, resolve: tellStarted } = Promise.withResolvers<void>()
  let chunkListener: ((text: string) => void | Promise<void>) | undefined

  runningPrograms.add(running)
  const controller = new AbortController()
  const abort = () => controller.abort(callerSignal?.reason)
  const detachCaller = () => callerSignal?.removeEventListener('abort', abort)
  if (callerSignal?.aborted) abort()
  else callerSignal?.addEventListener('abort', abort, { once: true })

  const call = {
    async outputSink(piece: string) {
      const text = maskCredentials(filterShellOutput(piece, { rewriteSeparators: false }))
      if (!text) return
      streamed.add(text)
      buffer.write(text)
      await chunkListener?.(text)
      if (buffer.totalBytes > FULL_SPEED_BYTES) await sleep(text.length / PACE_BYTES_PER_MS, undefined, { ref: false })
    },
    treeListener: {
      started(pid: number) {
        ended.delete(pid)
        running.add(pid)
        tellStarted()
      },
      settled(pid: number) {
        running.delete(pid)
        ended.add(pid)
      },
    },
  }

  async function complete(): Promise<RunOutcome<Answer>> {
    const outcome = await withinCall(call, async () => run(controller.signal)).then(
      (result): RunOutcome<Answer> => ({ kind: 'result', result }),
      (error: unknown) => errorOutcome(error, controller.signal.aborted),
    )
    detachCaller()
    // If the shell was stopped, it may have let go of its programs before they ended.
    const left = controller.signal.aborted ? [...running] : []
    const ends = await Promise.all(left.map((pid) => waitForProcessGroupExit(pid, GRACEFUL_EXIT_MS + FORCE_EXIT_MS)))
    const alive = left.find((_pid, index) => !ends[index])
    if (alive === undefined) runningPrograms.delete(running)
    return alive === undefined ? outcome : errorOutcome(new SubprocessTreeTerminationError(alive), true)
  }

  return {
    command,
    ...(explanation !== undefined && { explanation }),
    startedAt: Date.now(),
    buffer,
    abort: () => controller.abort(),
    isCurrent: () => currentCall().treeListener === call.treeListener,
    completion: complete(),
    detachCaller,
    streamedGoesOnWith: (output) => streamed.goesOnWith(output),
    pids: () => ({ running, ended }),
    setChunkListener(listener) {
      chunkListener = listener
    },
    started,
  }
}

/** Tracked because programs have their own process groups and would outlive the app. */
const runningPrograms = new Set<ReadonlySet<number>>()
/** The first process of each program that commands are running now. */
export const runningLeaders = (): Set<number> => new Set([...runningPrograms].flatMap((programs) => [...programs]))
process.on('exit', () => {
  for (const programs of runningPrograms) programs.forEach(killTreeAtOnce)
})

function errorOutcome(error: unknown, wasStopped: boolean): Extract<RunOutcome, { kind: 'error' }> {
  const terminationConfirmed = !(error instanceof SubprocessTreeTerminationError)
  const errorMessage = wasStopped && terminationConfirmed ? '' : messageOf(error)
  return { kind: 'error', errorMessage, terminationConfirmed }
}

/** Output that the agent hasn't read yet. Keeps only the newest, and counts what was dropped. */
class BackgroundOutputBuffer {
  readonly #pending: ChunkWindow
  #totalBytes = 0

  constructor(capBytes: number) {
    this.#pending = new ChunkWindow(capBytes)
  }

  /** The size of all output since the start, whether read or not. */
  get totalBytes(): number {
    return this.#totalBytes
  }

  write(text: string): void {
    this.#totalBytes += Buffer.byteLength(text)
    this.#pending.write(text)
  }

  drain(): { text: string; omittedBytes: number } {
    return this.#pending.take()
  }

  hasPending(): boolean {
    return this.#pending.bytes > 0 || this.#pending.omittedBytes > 0
  }

  omittedBytesSoFar(): number {
    return this.#pending.omittedBytes
  }

  /** The unread text. It remains unread. */
  snapshot(): string {
    return this.#pending.peek()
  }
}
