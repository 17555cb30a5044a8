import type { ChildProcess } from 'node:child_process'
import { accessSync, closeSync, constants, statSync, writeSync } from 'node:fs'
import { Socket } from 'node:net'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Readable, Writable } from 'node:stream'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { appPath } from '@tesselwick/shared/processes/start-program.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readFileSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { currentCall, type NativeReach } from '../../base/turns/call-context.ts'
import { logger } from '../../base/logger.ts'
import { endFirstInShortMemory } from '../../base/short-memory.ts'
import { canWatch, startWatched } from '../changes/start-watched.ts'
import { noteProgram, programVariable } from '../processes/left/program-marks.ts'
import { FORCE_EXIT_MS, waitForProcessGroupExit, watchSubprocessTree } from '../processes/process-trees.ts'
import { signalProcessGroup } from '../processes/signals.ts'
import { unnamedFile } from '../sandbox/unnamed-file.ts'
import { removeOnceRead } from '../sandbox/mxc/launch.ts'
import { findSockets } from '../sandbox/bubblewrap/listening-sockets.ts'
import { PlaceMovedError, type Narrowed } from '../sandbox/bubblewrap/plan.ts'
import { bubblewrapState } from '../sandbox/bubblewrap/state.ts'
import { wrapNativeCommand, type WrappedCommand } from '../sandbox/wrap.ts'
import { inheritedEnv } from './inherited-env.ts'
import { hasPipes, openPipe } from './process/pipes.ts'
import { startChild, type ChildStart, type StartedChild } from './process/start-child.ts'

const log = logger.scope('sandbox')

export type ProgramStart = {
  program: string
  args: readonly string[]
  cwd: string
  env: Record<string, string | undefined>
  /** Replaces the reach of the call in which the program starts. `null` runs it outside the sandbox. */
  reach?: NativeReach | null | undefined
  /**
   * Called at the last moment. If it returns true, the program runs outside the sandbox. Either way it gets nothing from the app's own
   * environment.
   */
  mayRunOutside?: (() => boolean) | undefined
  /** Bytes, an open descriptor, or nothing. `write` lets this process write to it. A descriptor is closed here. */
  stdin?: Uint8Array | number | 'write' | undefined
  /** `read` lets this process read it. A descriptor belongs to another program and is closed here. */
  stdout: 'read' | 'ignore' | number
  stderr: 'read' | 'ignore' | 'with-stdout'
  /** A line for the program to read on descriptor 3. */
  tokenLine?: string | undefined
  signal?: AbortSignal | undefined
  windowsVerbatimArguments?: boolean | undefined
}

export type ProgramEnd = {
  /** Absent if the program never ran. */
  exitCode?: number
  /** For a program that never ran: the command on the first line, and the reason after it. */
  shortMessage?: string
}

export type StartedProgram = {
  program: string
  pid: number | undefined
  reach: NativeReach | undefined
  /** Folders to which it gets less access than its rules allow. */
  narrowed?: readonly Narrowed[]
  /** Can be deleted once the program has contacted the app. Otherwise it is deleted later. */
  requestFile?: string
  /** Present if it was requested. */
  stdin?: Writable | undefined
  stdout: Readable | undefined
  stderr: Readable | undefined
  /** Never rejects. */
  exited: Promise<ProgramEnd>
  /** Await this last. Rejects if the program was told to end but may still be running. */
  settle: () => Promise<void>
}

/** How long to retry a sandbox for one program. On a busy computer, a minimum number of attempts applies as well. */
const TRIED_FOR_MS = 2000
const MIN_TRIES = 20

/**
 * Starts a program in its own process group, within its reach. A sandbox is built from what is on disk, and something may disappear or be
 * swapped before it is ready. In that case the program hasn't started yet, and another sandbox is built for it.
 */
export async function launchNative(start: ProgramStart): Promise<StartedProgram> {
  const ours = [start.stdin, start.stdout].filter((stream) => typeof stream === 'number')
  let reason = ''
  try {
    if (start.signal?.aborted) return neverStarted(start, STOPPED)
    const missing = whyItCannotStart(start)
    if (missing) return neverStarted(start, missing)
    const input = start.stdin instanceof Uint8Array && hasPipes ? unnamedFile(start.stdin) : undefined
    if (input !== undefined) ours.push(input)
    if (start.reach !== null && bubblewrapState() === 'works') await findSockets()
    const until = performance.now() + TRIED_FOR_MS
    let before: WrappedCommand | undefined
    for (let tries = 0; tries < MIN_TRIES || performance.now() < until; tries++) {
      try {
        const attempt = await begin(start, input, before)
        before = attempt.wrapped
        if ((await attempt.stands) || start.signal?.aborted) return attempt.started()
        reason = await attempt.failure()
      } catch (error) {
        if (!(error instanceof PlaceMovedError)) throw error
        reason = error.message
        await sleep(1)
      }
    }
  } catch (error) {
    // The command line can be too long for the system.
    if (codeOf(error) === undefined) throw error
    return neverStarted(start, messageOf(error))
  } finally {
    for (const descriptor of new Set(ours)) closeSync(descriptor)
  }
  // Don't pass the launcher's message on: it names the app's own files, and an agent would look there.
  log.warn(`No sandbox came to stand for ${start.program}: ${reason}`)
  return neverStarted(start, 'Its sandbox could not be set up, so nothing of it ran. Try again.')
}

/** The result of a program that was asked to end. */
const STOPPED: ProgramEnd = { exitCode: 143 }

function neverStarted({ args, program }: ProgramStart, reason: string | ProgramEnd): StartedProgram {
  return {
    program,
    pid: undefined,
    reach: undefined,
    stdout: undefined,
    stderr: undefined,
    exited: Promise.resolve(
      typeof reason === 'string' ? { shortMessage: `Command failed: ${[program, ...args].join(' ')}\n${reason}` } : reason,
    ),
    settle: async () => {},
  }
}

type Attempt = {
  wrapped: WrappedCommand
  /** Whether the sandbox was set up. Resolves to true at once if there is none. */
  stands: Promise<boolean>
  started: () => StartedProgram
  /** The launcher's message if the sandbox wasn't set up. */
  failure: () => Promise<string>
}

async function begin(start: ProgramStart, input: number | undefined, before: WrappedCommand | undefined): Promise<Attempt> {
  const { args, program, signal, stdin } = start
  const given = { ...(start.mayRunOutside ? {} : inheritedEnv()), ...start.env }
  // What the app itself runs outside the sandbox must find none of an agent's programs.
  const env = definedOnly(start.reach === null ? { ...given, PATH: appPath(given.PATH) } : given)
  const wrapped = wrapNativeCommand(program, args, start.mayRunOutside?.() ? null : start.reach, {
    before,
    cwd: start.cwd,
    env,
    input: typeof stdin === 'number' ? stdin : undefined,
    isAwaited: true,
    isVerbatim: start.windowsVerbatimArguments,
    // The launcher's messages must not get into the input of another program or into a file.
    joinsErrors: start.stderr === 'with-stdout' && typeof start.stdout === 'number',
  })
  const sandbox = wrapped.kind === 'sandboxed' ? wrapped : undefined
  const reads = { stdout: start.stdout === 'read', stderr: start.stderr === 'read' || sandbox?.joinsErrors === true }
  const theirs = [...(sandbox?.descriptors ?? [])]
  const ours = new Map<'stderr' | 'stdin' | 'stdout', number>()
  const reading = (which: 'stderr' | 'stdout') => {
    if (!hasPipes) return 'pipe'
    const { read, write } = openPipe()
    ours.set(which, read)
    theirs.push(write)
    return write
  }
  const writing = (line?: string) => {
    if (!hasPipes) return 'pipe'
    const { read, write } = openPipe()
    theirs.push(read)
    if (line === undefined) ours.set('stdin', write)
    else {
      writeSync(write, line)
      closeSync(write)
    }
    return read
  }
  const closeOurs = () => ours.forEach((descriptor) => closeSync(descriptor))
  let holdsBack = sandbox?.made?.holdsBack
  const letBegin = () => {
    if (holdsBack !== undefined) closeSync(holdsBack)
    holdsBack = undefined
  }
  try {
    const stdout = reads.stdout ? reading('stdout') : (start.stdout as number | 'ignore')
    const stderr = reads.stderr ? reading('stderr') : start.stderr === 'with-stdout' ? stdout : 'ignore'
    const { changes } = currentCall()
    // A command gives its programs a journal. Whatever else reaches as much as they do is started within `watchingPrograms`.
    if (sandbox?.made && start.reach?.forToolsOnly && !changes && canWatch()) throw new Error(`Nobody notes what ${program} changes`)
    const isWatched = changes?.isReported === true && sandbox?.made !== undefined
    const asked: ChildStart = {
      file: wrapped.file,
      args: wrapped.args,
      cwd: start.cwd,
      env: { ...(sandbox ? sandbox.env : env), ...programVariable() },
      stdio: [
        input ??
          (sandbox?.opensInput ? 'ignore' : stdin instanceof Uint8Array ? 'pipe' : stdin === 'write' ? writing() : (stdin ?? 'ignore')),
        stdout,
        stderr,
        start.tokenLine === undefined ? 'ignore' : writing(`${start.tokenLine}\n`),
        // These start at FIRST_SANDBOX_DESCRIPTOR, as the sandbox's arguments expect.
        ...(sandbox?.descriptors ?? []),
      ],
      isAwaited: sandbox?.made !== undefined,
    }
    const started: StartedChild & { child?: ChildProcess } = isWatched
      ? await startWatched(changes.journal, asked)
      : startChild(asked, {
          windowsHide: true,
          // In a sandbox, the program's own arguments are in its request instead.
          windowsVerbatimArguments: wrapped.kind === 'unwrapped' && (start.windowsVerbatimArguments ?? false),
        })
    const { child, pid } = started
    endFirstInShortMemory(pid)
    letBegin()
    const ended = started.ended.then((end): ProgramEnd =>
      'error' in end ? { shortMessage: `Command failed: ${[program, ...args].join(' ')}\n${end.error}` } : end,
    )
    const exited = sandbox?.reach.leavesNothing ? ended.then((end) => endWhatIsLeft(pid, end)) : ended
    const requestFile = sandbox?.requestFile
    if (requestFile !== undefined) removeOnceRead(requestFile, exited)
    if (pid !== undefined) void exited.then(noteProgram(pid))
    const settle = watchSubprocessTree({ ...(pid !== undefined && { pid }), ...(signal && { signal }) })
    if (stdin instanceof Uint8Array && input === undefined) give(child?.stdin, stdin)
    if (start.tokenLine !== undefined && !hasPipes) give(child?.stdio[3] as Socket, `${start.tokenLine}\n`)
    const made = sandbox?.made
    const connected = (which: 'stderr' | 'stdin' | 'stdout') => {
      const descriptor = ours.get(which)
      return descriptor === undefined ? undefined : new Socket({ fd: descriptor, readable: which !== 'stdin', writable: which === 'stdin' })
    }
    return {
      wrapped,
      stands: made ? started.stands.finally(made.clearUp) : started.stands,
      started: () => ({
        program,
        pid,
        reach: sandbox?.reach,
        ...(made && { narrowed: made.narrowed }),
        ...(requestFile !== undefined && { requestFile }),
        stdin: connected('stdin') ?? (stdin === 'write' ? (child?.stdin ?? undefined) : undefined),
        stdout: connected('stdout') ?? child?.stdout ?? undefined,
        stderr: connected('stderr') ?? child?.stderr ?? undefined,
        exited,
        settle,
      }),
      async failure() {
        await exited
        await settle()
        const words = ours.get('stderr') ?? ours.get('stdout')
        const said = words === undefined ? '' : readFileSync(words).toString()
        closeOurs()
        return said.trim()
      },
    }
  } catch (error) {
    closeOurs()
    throw error
  } finally {
    letBegin()
    theirs.forEach((descriptor) => closeSync(descriptor))
  }
}

/** Ending the first process of a sandbox ends everything in it, including processes that have left the group. */
async function endWhatIsLeft(group: number | undefined, end: ProgramEnd): Promise<ProgramEnd> {
  if (group !== undefined && signalProcessGroup(group, 'SIGKILL')) await waitForProcessGroupExit(group, FORCE_EXIT_MS)
  return end
}

const definedOnly = (env: Record<string, string | undefined>): Record<string, string> =>
  Object.fromEntries(Object.entries(env).flatMap(([name, value]) => (value === undefined ? [] : [[name, value]])))

/** Writes input to a program. The program may end without reading it. */
function give(stream: Socket | ChildProcess['stdin'] | undefined, input: Uint8Array | string) {
  stream?.on('error', () => {})
  stream?.end(input)
}

/** Checked first, because the sandbox's launcher would report the failure in its own words and under its own name. */
function whyItCannotStart({ cwd, program }: ProgramStart): string | undefined {
  const closed = closedAbove(cwd)
  if (closed) return `${cwd}: the folder to run it in can't be made or entered, since ${closed} is closed to this account. Tell the person.`
  if (!statSync(cwd, { throwIfNoEntry: false })?.isDirectory()) return `${cwd}: there is no such folder to run it in`
  if (!path.isAbsolute(program)) return undefined
  try {
    return statSync(program).isDirectory() ? `${program}: it is a folder` : undefined
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? `${program}: no such file` : `${program}: it can't be looked at`
  }
}

/** The folder that keeps another one from being reached or created. It belongs to somebody else, or its disk is read-only. */
function closedAbove(folder: string): string | undefined {
  for (let at = folder; ; at = path.dirname(at)) {
    try {
      accessSync(at, at === folder ? constants.X_OK : constants.W_OK | constants.X_OK)
      return undefined
    } catch (error) {
      const isMissing = codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR'
      // If a folder further up is closed, it is the cause.
      if (!isMissing) return path.dirname(at) === at ? at : (closedAbove(path.dirname(at)) ?? at)
      if (path.dirname(at) === at) return undefined
    }
  }
}
