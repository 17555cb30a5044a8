import { randomUUID } from 'node:crypto'
import { closeSync, createReadStream } from 'node:fs'
import type { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import type { PipeHandoff, ShellCommandContext, ShellCommandResult } from '../contracts.ts'
import { BoundedText } from '../output/bounded-text.ts'
import { currentShellOutputSink } from '../output/current-sink.ts'
import { DisplayDecoder, LineForwarder } from '../output/forward-lines.ts'
import { currentRoute, takeFile } from './program-route.ts'
import { collect, KeptStart, type Collected } from './process/collect.ts'
import { openJoiningPipe } from './process/joining-pipes.ts'
import { hasPipes } from './process/pipes.ts'
import { launchNative, type ProgramEnd, type StartedProgram } from './launch-native.ts'
import type { ScriptChannel } from './script-channel.ts'
import { withShimNotes, type FinishedProgram } from './shim-notes.ts'

type NativeRunOptions = {
  cancelSignal?: AbortSignal | undefined
  cwd: string
  env: Record<string, string | undefined>
  input?: Uint8Array | undefined
  stdin?: 'ignore'
  /** The most bytes of standard output to keep. */
  maxBuffer?: number
  /** An open file for the program to read. It is closed here. */
  stdinFd?: number
  windowsVerbatimArguments?: boolean
  /** For a call that may run outside the sandbox: whether its program is still the permitted one. */
  mayRunOutside?: () => boolean
  scriptChannel?: ScriptChannel | undefined
}

type Report = (finished: FinishedProgram) => ShellCommandResult

/** The most that a command of the interpreter, a variable or the result of a call can hold. */
export const MAX_STDOUT_BYTES = 48 * 1024 * 1024
/** How much to keep of the beginning of standard error, and also of its end, where the reason for a failure is. */
const STDERR_PART_BYTES = 2 * 1024 * 1024
/** Standard output is searched for notes up to this length. */
const NOTED_STDOUT_BYTES = 4 * 1024 * 1024

/**
 * Runs a program for a shell command and returns the result of `report`. If the next stage of the pipeline reads the output directly from
 * the program, this returns at once, and the program's end follows through `settle`.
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
  // Whoever settles the pipeline gets the error.
  run.catch(() => {})
  const pipeHandoff: PipeHandoff = { token, settle: async () => report(await run) }
  return { exitCode: 0, stdout: '', stderr: '', pipeHandoff }
}

/** The read ends of pipes whose next stage hasn't started yet. */
const handoffs = new Map<string, number>()

function takeHandoff(token: string): number {
  const descriptor = handoffs.get(token)
  if (descriptor === undefined) throw new Error('The output of the stage before is gone')
  handoffs.delete(token)
  return descriptor
}

/** The output of the previous stage, for a command that runs another one in its place. */
export const readHandoff = (token: string): Promise<Buffer> => buffer(createReadStream('', { fd: takeHandoff(token) }))

/** Call it if the next stage never started. The program is then told that nobody reads its output. */
export function dropHandoff(token: string): void {
  if (handoffs.has(token)) closeSync(takeHandoff(token))
}

/** The input for a program: that of its command, or none. */
export function programInput(context: ShellCommandContext): Pick<NativeRunOptions, 'input' | 'stdin'> {
  const isElsewhere = context.stdinHandoff !== undefined || currentRoute().files?.input !== undefined
  // Programs such as ripgrep search the folder if their input isn't connected. With an empty input they would search that, and find
  // nothing.
  return !isElsewhere && (context.stdin.length > 0 || currentRoute().stdin === 'fed') ? { input: context.stdin } : { stdin: 'ignore' }
}

/** Runs a program until it ends. Keeps its standard output unless another program gets it. */
export async function execShim(
  program: string,
  args: readonly string[],
  options: NativeRunOptions,
  handed?: number,
  handTo?: number,
): Promise<FinishedProgram> {
  const [from, to] = [handed ?? options.stdinFd ?? takeFile('input'), handTo ?? takeFile('output')]
  try {
    return await runOnce(program, args, options, from, to)
  } finally {
    options.scriptChannel?.close()
  }
}

async function runOnce(
  program: string,
  args: readonly string[],
  {
    cancelSignal,
    cwd,
    env,
    input,
    maxBuffer = MAX_STDOUT_BYTES,
    mayRunOutside,
    scriptChannel,
    stdin,
    windowsVerbatimArguments,
  }: NativeRunOptions,
  from: number | undefined,
  to: number | undefined,
): Promise<FinishedProgram> {
  const route = currentRoute()
  const starting = launchNative({
    program,
    args,
    cwd,
    env: { ...env, ...scriptChannel?.handOver.env },
    stdin: from ?? (stdin === 'ignore' ? undefined : input),
    stdout: to ?? (route.stdout === 'dropped' ? 'ignore' : 'read'),
    stderr: route.stderr === 'with-stdout' ? 'with-stdout' : 'read',
    tokenLine: scriptChannel?.handOver.tokenLine,
    signal: cancelSignal,
    windowsVerbatimArguments,
    mayRunOutside,
  })
  scriptChannel?.belongsTo(starting)
  const started = await starting
  if (started.requestFile !== undefined) scriptChannel?.removeOnceConnected(started.requestFile)
  const isHushed = route.stderr === 'dropped'
  const { end, stderr, stdout } = await readToEnd(started, { maxStdout: maxBuffer, isHushed, isShown: route.stdout === 'shown' })
  const failure = started.reach && end.exitCode === 1 ? launcherFailure(stdout.bytes, stderr) : undefined
  if (failure !== undefined)
    return {
      file: program,
      stdout: Buffer.alloc(0),
      stderr: '',
      isMaxBuffer: false,
      shortMessage: `Command failed\n${failure}`,
    }
  const noted = withShimNotes({
    exitCode: end.exitCode,
    file: program,
    reach: started.reach,
    narrowed: started.narrowed,
    asked: { args, cwd },
    stderr,
    stdout: stdout.bytes.length < NOTED_STDOUT_BYTES ? stdout.bytes.toString('latin1') : '',
  })
  return {
    file: program,
    stdout: stdout.bytes,
    stderr: isHushed ? '' : noted.stderr,
    complaints: noted.stderr,
    isMaxBuffer: stdout.isOverLimit,
    ...(noted.exitCode !== undefined && { exitCode: noted.exitCode }),
    ...(end.shortMessage !== undefined && { shortMessage: end.shortMessage }),
  }
}

/** Waits for a program and all its output. If the run is in the background, output is passed on as it arrives. */
export async function readToEnd(
  { exited, settle, stderr, stdout }: StartedProgram,
  { isHushed = false, isShown = true, maxStdout = MAX_STDOUT_BYTES }: { isHushed?: boolean; isShown?: boolean; maxStdout?: number } = {},
): Promise<{ end: ProgramEnd; stdout: Collected; stderr: string }> {
  const read = async (stream: Readable | undefined, keep: (chunk: Buffer) => void, live: LineForwarder | undefined) => {
    await collect({ stream, exited, take: (chunk) => (keep(chunk), live?.write(chunk)) })
    await live?.end()
  }
  const out = new KeptStart(maxStdout)
  const err = new BoundedText(STDERR_PART_BYTES, STDERR_PART_BYTES)
  const decoder = new DisplayDecoder()
  const [end] = await Promise.all([
    exited,
    read(stdout, (chunk) => out.write(chunk), isShown ? liveLines() : undefined),
    read(stderr, (chunk) => err.write(decoder.write(chunk)), isHushed ? undefined : liveLines()),
  ])
  err.write(decoder.end())
  await settle()
  return { end, stdout: out.collected(), stderr: err.toString() }
}

/** The single line that the sandbox's launcher prints if a program couldn't start in it. */
const launcherFailure = (stdout: Buffer, stderr: string) =>
  stdout.length + stderr.length < 4096 ? /^bwrap: ((?:execvp|Can't chdir).+)\n$/.exec(`${stdout.toString()}${stderr}`)?.[1] : undefined

function liveLines(): LineForwarder | undefined {
  const sink = currentShellOutputSink()
  return sink && new LineForwarder(sink)
}
