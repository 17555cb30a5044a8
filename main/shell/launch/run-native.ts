import { randomUUID } from 'node:crypto'
import { closeSync } from 'node:fs'
import { Socket } from 'node:net'
import type { PipeHandoff, ShellCommandContext, ShellCommandResult } from '../contracts.ts'
import { DisplayDecoder } from '../output/collect-and-forward.ts'
import { currentShellOutputSink } from '../output/current-sink.ts'
import { currentOutputRoute } from './output-route.ts'
import { collect, type LiveCopy } from './process/collect.ts'
import { openJoiningPipe } from './process/joining-pipes.ts'
import { hasPipes } from './process/pipes.ts'
import { startProgram, type StartedProgram } from './process/start-program.ts'
import type { ScriptChannel } from './script-channel/open-channel.ts'
import { withShimNotes, type FinishedProgram } from './shim-notes.ts'

export type NativeRunOptions = {
  cancelSignal?: AbortSignal | undefined
  cwd: string
  env: Record<string, string | undefined>
  input?: Uint8Array | undefined
  stdin?: 'ignore'
  /** The most bytes of standard output that are kept. */
  maxBuffer?: number
  /** An open file that the program reads; it is closed here. */
  stdinFd?: number
  windowsVerbatimArguments?: boolean
  scriptChannel?: ScriptChannel | undefined
}

type Report = (finished: FinishedProgram) => ShellCommandResult

/** What an interpreter's command, a variable or a call's answer can take whole. */
export const MAX_STDOUT_BYTES = 48 * 1024 * 1024
const MAX_STDERR_BYTES = 4 * 1024 * 1024

/**
 * Runs a program for a command of the shell and answers what `report` makes of its end. Where the next stage of the
 * pipeline takes the output straight from the program, the answer comes at once, and the end with its `settle`.
 */
export async function runNative(
  context: ShellCommandContext,
  program: string,
  args: readonly string[],
  options: NativeRunOptions,
  report: Report,
): Promise<ShellCommandResult> {
  const handed = context.stdinHandoff === undefined ? undefined : takeHandoff(context.stdinHandoff)
  if (!context.offerPipeHandoff || !hasPipes) return report(await execShim(program, args, options, handed))
  const next = await openJoiningPipe()
  const run = execShim(program, args, options, handed, next.write)
  const token = randomUUID()
  handoffs.set(token, next.read)
  // Whoever settles the pipeline hears of it.
  run.catch(() => {})
  const pipeHandoff: PipeHandoff = { token, settle: async () => report(await run) }
  return { exitCode: 0, stdout: '', stderr: '', pipeHandoff }
}

/** The reading ends of programs whose next stage has not started yet. */
const handoffs = new Map<string, number>()

function takeHandoff(token: string): number {
  const descriptor = handoffs.get(token)
  if (descriptor === undefined) throw new Error('The output of the stage before is gone')
  handoffs.delete(token)
  return descriptor
}

/** For a next stage that never started: the program then hears that nobody reads it. */
export function dropHandoff(token: string): void {
  if (handoffs.has(token)) closeSync(takeHandoff(token))
}

/** For a next stage that is no program. The stage before has ended by the time this settles, or all that is kept was read. */
export async function readHandoff(token: string): Promise<Buffer> {
  const stream = new Socket({ fd: takeHandoff(token), readable: true, writable: false })
  const { promise: never } = Promise.withResolvers<void>()
  const { bytes } = await collect({ stream, exited: never, limit: MAX_STDOUT_BYTES })
  return bytes
}

/** Runs one program to its end; its standard output is kept unless another program gets it. */
export async function execShim(
  program: string,
  args: readonly string[],
  options: NativeRunOptions,
  handed?: number,
  handTo?: number,
): Promise<FinishedProgram> {
  const { cancelSignal, cwd, input, maxBuffer = MAX_STDOUT_BYTES, scriptChannel, stdinFd, windowsVerbatimArguments } = options
  const route = currentOutputRoute()
  const live = liveCopies()
  let started: StartedProgram
  try {
    started = startProgram({
      program,
      args,
      cwd,
      env: { ...options.env, ...scriptChannel?.handOver.env },
      stdin: handed ?? stdinFd ?? (options.stdin === 'ignore' ? undefined : input),
      stdout: handTo ?? (route.stdout === 'dropped' ? 'ignore' : 'read'),
      stderr: route.stderr === 'with-stdout' ? 'with-stdout' : route.stderr === 'dropped' ? 'ignore' : 'read',
      tokenLine: scriptChannel?.handOver.tokenLine,
      signal: cancelSignal,
      windowsVerbatimArguments,
    })
  } catch (error) {
    scriptChannel?.close()
    throw error
  }
  const { exited, reach, settle } = started
  const [stdout, stderr, end] = await Promise.all([
    collect({ stream: started.stdout, exited, limit: maxBuffer, live: route.stdout === 'shown' ? live : undefined }),
    collect({ stream: started.stderr, exited, limit: MAX_STDERR_BYTES, live }),
    exited,
  ])
  scriptChannel?.close()
  await settle()
  const written = stderr.bytes.toString('utf8')
  // The sandbox's launcher speaks for a program that never ran.
  const launcherFailure = reach && end.exitCode === 1 && stdout.bytes.length === 0 ? /^bwrap: (.+)\n$/.exec(written)?.[1] : undefined
  if (launcherFailure)
    return { file: program, stdout: stdout.bytes, stderr: '', isMaxBuffer: false, shortMessage: `Command failed\n${launcherFailure}` }
  const noted = withShimNotes({
    exitCode: end.exitCode,
    file: program,
    reach,
    stderr: written,
    stdout: stdout.bytes.length < MAX_STDERR_BYTES ? stdout.bytes.toString('latin1') : '',
  })
  return {
    file: program,
    stdout: stdout.bytes,
    stderr: noted.stderr,
    isMaxBuffer: stdout.isOverLimit,
    ...(noted.exitCode !== undefined && { exitCode: noted.exitCode }),
    ...(end.shortMessage !== undefined && { shortMessage: end.shortMessage }),
  }
}

/** Where a background run watches, what its programs write goes there as it comes, in the order in which it came. */
function liveCopies(): LiveCopy | undefined {
  const sink = currentShellOutputSink()
  if (!sink) return undefined
  const decoder = new DisplayDecoder()
  return async (bytes) => sink(decoder.write(bytes))
}
