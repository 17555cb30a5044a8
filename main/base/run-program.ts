import type { ChildProcess } from 'node:child_process'
import { statSync } from 'node:fs'
import os from 'node:os'
import { StringDecoder } from 'node:string_decoder'
import { runProgramNow, startProgram } from '@tesselwick/shared/processes/start-program.ts'
import type { RunOptions, RunOutcome, RunProgram } from '@tesselwick/shared/program-runner.ts'

const MAX_OUTPUT_BYTES = 10 * 1024 * 1024
/** How long a program may take to end before it is killed. */
const KILL_AFTER_MS = 2000
/** How long to wait for a finished program's output, which a process that it started may keep open. */
const LEFT_OPEN_MS = 300
/** These codes also occur if the working folder is missing. */
const MISSING = ['ENOENT', 'EACCES']

/** Runs an external program. All external programs must be run through this. */
export const runProgram: RunProgram = createProgramRunner()

function createProgramRunner(platform: NodeJS.Platform = process.platform): RunProgram {
  return (program, args, options) =>
    new Promise((resolve) => {
      if (options.signal?.aborted) return resolve(neverStarted('Stopped before it started'))
      let child: ChildProcess
      try {
        child = startProgram(program, args, {
          cwd: options.cwd,
          env: options.env,
          isPersons: options.isPersons,
          // Run in a process group, so that everything that the program starts can be ended with it.
          detached: platform !== 'win32',
          stdio: [options.input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
          windowsVerbatimArguments: options.windowsVerbatimArguments ?? false,
        })
      } catch (error) {
        return resolve(neverStarted(String(error)))
      }
      follow(child, options, platform, resolve)
    })
}

function follow(child: ChildProcess, options: RunOptions, platform: NodeJS.Platform, resolve: (result: RunOutcome) => void) {
  const limit = options.maxOutputBytes ?? MAX_OUTPUT_BYTES
  const outputs = { stdout: keepStart(child.stdout, limit), stderr: keepStart(child.stderr, limit) }
  const timers: NodeJS.Timeout[] = []
  let ending = false
  let timedOut = false
  let answered = false

  const answer = (result: Partial<RunOutcome>) => {
    if (answered) return
    answered = true
    timers.forEach(clearTimeout)
    options.signal?.removeEventListener('abort', end)
    if (ending) endTree(child, 'SIGKILL', platform)
    running.delete(child)
    const truncated = outputs.stdout.dropped() || outputs.stderr.dropped()
    const texts = { stdout: outputs.stdout.text(), stderr: outputs.stderr.text() }
    resolve({ code: child.exitCode, signal: child.signalCode, timedOut, truncated, ...texts, ...result })
    for (const output of Object.values(outputs)) output.letGo(ending)
  }
  function end() {
    if (ending || answered) return
    ending = true
    endTree(child, 'SIGTERM', platform)
    timers.push(
      setTimeout(() => {
        endTree(child, 'SIGKILL', platform)
        // Don't wait for a process that survives even this, for example because it hangs on a dead disk.
        timers.push(setTimeout(() => answer({ signal: child.signalCode ?? 'SIGKILL' }), LEFT_OPEN_MS))
      }, KILL_AFTER_MS),
    )
  }

  child.on('error', (error: NodeJS.ErrnoException) => {
    // This event also occurs if a signal couldn't be sent, in which case the program is still running.
    if (child.pid === undefined) answer(neverStarted(error.message, MISSING.includes(error.code ?? '') && isFolder(options.cwd)))
  })
  child.on('exit', () => {
    // `setImmediate` lets output be read first that arrived while this process was busy.
    if (!ending) timers.push(setTimeout(() => setImmediate(() => answer({})), LEFT_OPEN_MS))
  })
  child.on('close', () => answer({}))
  if (child.pid === undefined) return

  running.add(child)
  options.started?.(child)
  if (options.inBackground) giveWay(child.pid)
  timers.push(
    setTimeout(() => {
      // A program that ended in time but left its output open hasn't timed out.
      timedOut = child.exitCode === null && child.signalCode === null
      end()
    }, options.timeoutMs),
  )
  options.signal?.addEventListener('abort', end, { once: true })
  // A program may end without reading its input.
  child.stdin?.on('error', () => {})
  child.stdin?.end(options.input)
}

const neverStarted = (reason: string, notFound = false): RunOutcome => ({
  code: null,
  signal: null,
  stdout: '',
  stderr: reason,
  timedOut: false,
  truncated: false,
  ...(notFound && { notFound }),
})

/** Keeps the first `limit` bytes of an output and discards the rest, so that the program is never blocked. */
function keepStart(stream: ChildProcess['stdout'], limit: number) {
  const kept: Buffer[] = []
  let room = limit
  let dropped = false
  let afterwards: number | undefined
  stream?.on('data', (chunk: Buffer) => {
    if (afterwards !== undefined && (afterwards -= chunk.length) < 0) stream.destroy()
    if (chunk.length > room) dropped = true
    if (room > 0 && afterwards === undefined) kept.push(chunk.subarray(0, room))
    room = Math.max(0, room - chunk.length)
  })
  stream?.on('error', () => {})
  return {
    dropped: () => dropped,
    // The decoder drops a character that was cut in two by the limit.
    text: () => new StringDecoder('utf8').write(Buffer.concat(kept)),
    /**
     * Releases the output. If the program left something running, such as a document viewer, closing the output would kill that process. So
     * it may write the same amount again, and doesn't keep this process alive.
     */
    letGo(ended: boolean) {
      kept.length = 0
      afterwards = limit
      if (ended) stream?.destroy()
      else (stream as { unref?(): void } | null)?.unref?.()
    },
  }
}

function giveWay(pid: number) {
  try {
    os.setPriority(pid, os.constants.priority.PRIORITY_LOW)
  } catch {
    // The program has already ended, or it keeps its normal priority.
  }
}

/** Ends a program, and everything that it started if it has a process group of its own. */
export function endTree(child: ChildProcess, signal: NodeJS.Signals, platform: NodeJS.Platform) {
  if (child.pid === undefined) return
  try {
    if (platform !== 'win32') process.kill(-child.pid, signal)
    else if (child.exitCode === null)
      startProgram('taskkill', ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore' }).on('error', () => child.kill())
  } catch {
    // The whole group has ended already.
  }
}

function isFolder(folder: string | undefined) {
  return folder === undefined || (statSync(folder, { throwIfNoEntry: false })?.isDirectory() ?? false)
}

/** Programs are ended together with the process that waits for them. */
const running = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of running) {
    if (process.platform === 'win32') runProgramNow('taskkill', ['/pid', String(child.pid), '/t', '/f'])
    else endTree(child, 'SIGKILL', process.platform)
  }
})
