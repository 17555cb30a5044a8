import { spawn, type ChildProcess } from 'node:child_process'
import { closeSync, statSync } from 'node:fs'
import { Socket } from 'node:net'
import path from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { NativeReach } from '../../base/call-context.ts'
import { noteProgram, programVariable } from '../processes/left/program-marks.ts'
import { watchSubprocessTree } from '../processes/process-trees.ts'
import { unnamedFile } from '../sandbox/unnamed-file.ts'
import { removeOnceRead } from '../sandbox/mxc/launch.ts'
import { wrapNativeCommand } from '../sandbox/wrap.ts'
import { inheritedEnv } from './inherited-env.ts'
import { hasPipes, openPipe } from './process/pipes.ts'

export type ProgramStart = {
  program: string
  args: readonly string[]
  cwd: string
  env: Record<string, string | undefined>
  /** In place of the reach of the call in which it starts; `null` runs it outside the sandbox. */
  reach?: NativeReach | null | undefined
  /**
   * Asked in the last moment: where it says so, the program runs outside the sandbox. Either way it gets nothing of the
   * app's own environment.
   */
  mayRunOutside?: (() => boolean) | undefined
  /** Bytes, an open descriptor, or nothing; `write`: what this process writes to it. A descriptor is closed here. */
  stdin?: Uint8Array | number | 'write' | undefined
  /** `read`: by this process. A descriptor goes to another program, and is closed here. */
  stdout: 'read' | 'ignore' | number
  stderr: 'read' | 'ignore' | 'with-stdout'
  /** A line that the program reads on descriptor 3. */
  tokenLine?: string | undefined
  signal?: AbortSignal | undefined
  windowsVerbatimArguments?: boolean | undefined
}

export type ProgramEnd = {
  /** Absent for a program that never ran. */
  exitCode?: number
  /** For a program that never ran: the command on the first line, the reason on the others. */
  shortMessage?: string
}

export type StartedProgram = {
  program: string
  pid: number | undefined
  reach: NativeReach | undefined
  /** Can go once the program has spoken to the app; it goes by itself later. */
  requestFile?: string
  /** Where it was asked for. */
  stdin?: Writable | undefined
  stdout: Readable | undefined
  stderr: Readable | undefined
  /** Never rejects. */
  exited: Promise<ProgramEnd>
  /** To be awaited last; rejects when the program was told to end and may still run. */
  settle: () => Promise<void>
}

/** Starts a program of the computer in a group of its own, held to its reach. */
export function launchNative(start: ProgramStart): StartedProgram {
  const { args, program, signal, stdin } = start
  const ours: number[] = []
  const theirs: number[] = typeof stdin === 'number' ? [stdin] : []
  if (typeof start.stdout === 'number') theirs.push(start.stdout)
  const pipe = () => {
    const made = openPipe()
    ours.push(made.read)
    theirs.push(made.write)
    return made
  }
  const never = (reason: string): StartedProgram => {
    ours.forEach((descriptor) => closeSync(descriptor))
    return {
      program,
      pid: undefined,
      reach: undefined,
      stdout: undefined,
      stderr: undefined,
      exited: Promise.resolve({ shortMessage: `Command failed: ${[program, ...args].join(' ')}\n${reason}` }),
      settle: async () => {},
    }
  }
  try {
    const missing = whyItCannotStart(start)
    if (missing) return never(missing)
    const env = definedOnly({ ...(start.mayRunOutside ? {} : inheritedEnv()), ...start.env })
    const wrapped = wrapNativeCommand(program, args, start.mayRunOutside?.() ? null : start.reach, {
      cwd: start.cwd,
      env,
      input: typeof stdin === 'number' ? stdin : undefined,
      isVerbatim: start.windowsVerbatimArguments,
    })
    const requestFile = wrapped.kind === 'sandboxed' ? wrapped.requestFile : undefined
    if (wrapped.kind === 'sandboxed') theirs.push(...wrapped.descriptors)
    const [out, err] = [start.stdout === 'read' && hasPipes ? pipe() : undefined, start.stderr === 'read' && hasPipes ? pipe() : undefined]
    const stdout = out?.write ?? (start.stdout === 'read' ? 'pipe' : start.stdout)
    if (stdin instanceof Uint8Array && hasPipes) theirs.push(unnamedFile(stdin))
    const input = stdin instanceof Uint8Array && hasPipes ? theirs.at(-1) : undefined
    const isOpenedInside = wrapped.kind === 'sandboxed' && wrapped.opensInput
    const child = spawn(wrapped.file, wrapped.args, {
      cwd: start.cwd,
      env: { ...(wrapped.kind === 'sandboxed' ? wrapped.env : env), ...programVariable() },
      detached: process.platform !== 'win32',
      stdio: [
        input ?? (stdin instanceof Uint8Array || stdin === 'write' ? 'pipe' : isOpenedInside ? 'ignore' : (stdin ?? 'ignore')),
        stdout,
        start.stderr === 'with-stdout' ? stdout : (err?.write ?? (start.stderr === 'read' ? 'pipe' : 'ignore')),
        start.tokenLine === undefined ? 'ignore' : 'pipe',
        // From FIRST_SANDBOX_DESCRIPTOR on, as the sandbox's arguments name them.
        ...(wrapped.kind === 'sandboxed' ? wrapped.descriptors : []),
      ],
      windowsHide: true,
      // The program's own arguments are in the request of the sandbox that has one.
      windowsVerbatimArguments: wrapped.kind === 'unwrapped' && (start.windowsVerbatimArguments ?? false),
    })
    const exited = endOf(child, program, args)
    if (requestFile !== undefined) removeOnceRead(requestFile, exited)
    if (child.pid !== undefined) void exited.then(noteProgram(child.pid))
    const settle = watchSubprocessTree({ ...(child.pid !== undefined && { pid: child.pid }), ...(signal && { signal }) })
    if (stdin instanceof Uint8Array && input === undefined) give(child.stdin, stdin)
    if (start.tokenLine !== undefined) give(child.stdio[3] as Socket, `${start.tokenLine}\n`)
    const reading = (descriptor: number | undefined, otherwise: Readable | null) =>
      descriptor === undefined ? (otherwise ?? undefined) : new Socket({ fd: descriptor, readable: true, writable: false })
    return {
      program,
      pid: child.pid,
      reach: wrapped.kind === 'sandboxed' ? wrapped.reach : undefined,
      ...(requestFile !== undefined && { requestFile }),
      ...(stdin === 'write' && child.stdin && { stdin: child.stdin }),
      stdout: reading(out?.read, child.stdout),
      stderr: reading(err?.read, child.stderr),
      exited,
      settle,
    }
  } catch (error) {
    // A command line can be longer than the system takes.
    if (codeOf(error) !== undefined) return never(error instanceof Error ? error.message : String(error))
    ours.forEach((descriptor) => closeSync(descriptor))
    throw error
  } finally {
    for (const descriptor of new Set(theirs)) closeSync(descriptor)
  }
}

const definedOnly = (env: Record<string, string | undefined>): Record<string, string> =>
  Object.fromEntries(Object.entries(env).flatMap(([name, value]) => (value === undefined ? [] : [[name, value]])))

/** A program may end without reading what it was given. */
function give(stream: Socket | ChildProcess['stdin'], input: Uint8Array | string) {
  stream?.on('error', () => {})
  stream?.end(input)
}

/** The sandbox's launcher would fail in its own words, and by its own name. */
function whyItCannotStart({ cwd, program }: ProgramStart): string | undefined {
  if (!statSync(cwd, { throwIfNoEntry: false })?.isDirectory()) return `${cwd}: there is no such folder to run it in`
  if (!path.isAbsolute(program)) return undefined
  try {
    return statSync(program).isDirectory() ? `${program}: it is a folder` : undefined
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? `${program}: no such file` : `${program}: it can't be looked at`
  }
}

/** Signals by number, as a shell adds them to 128 for the status of a program that one ended. */
const SIGNAL_NUMBERS: Partial<Record<NodeJS.Signals, number>> = {
  SIGHUP: 1,
  SIGINT: 2,
  SIGQUIT: 3,
  SIGABRT: 6,
  SIGKILL: 9,
  SIGSEGV: 11,
  SIGPIPE: 13,
  SIGTERM: 15,
}

function endOf(child: ChildProcess, program: string, args: readonly string[]): Promise<ProgramEnd> {
  return new Promise((resolve) => {
    child.on('exit', (code, signal) => resolve({ exitCode: code ?? 128 + (SIGNAL_NUMBERS[signal ?? 'SIGKILL'] ?? 0) }))
    // The same event tells that a signal could not be sent; that program still runs.
    child.on('error', (error) => {
      if (child.pid === undefined) resolve({ shortMessage: `Command failed: ${[program, ...args].join(' ')}\n${error.message}` })
    })
  })
}
