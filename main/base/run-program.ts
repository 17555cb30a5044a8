import { spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { statSync } from 'node:fs'
import os from 'node:os'
import { StringDecoder } from 'node:string_decoder'
import type { RunOptions, RunOutcome, RunProgram } from '@tesselwick/shared/program-runner.ts'

const MAX_OUTPUT_BYTES = 10 * 1024 * 1024
/** How long a program that was asked to end may take before it is killed. */
const KILL_AFTER_MS = 2000
/** How long the output of a program that has ended may stay open, held by something it left behind. */
const LEFT_OPEN_MS = 300
/** A missing folder to run in gives the same codes. */
const MISSING = ['ENOENT', 'EACCES']

/** The one way outside programs are run. */
export const runProgram: RunProgram = createProgramRunner()

function createProgramRunner(platform: NodeJS.Platform = process.platform): RunProgram {
  return (program, args, options) =>
    new Promise((resolve) => {
      if (options.signal?.aborted) return resolve(neverStarted('Stopped before it started'))
      let child: ChildProcess
      try {
        child = spawn(program, args, {
          cwd: options.cwd,
          env: options.env,
          // A group of its own, so that what the program starts can be ended with it.
          detached: platform !== 'win32',
          stdio: [options.input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
          windowsHide: true,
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
        // A process that even this does not end at once (it waits for a dead disk) is not waited for.
        timers.push(setTimeout(() => answer({ signal: child.signalCode ?? 'SIGKILL' }), LEFT_OPEN_MS))
      }, KILL_AFTER_MS),
    )
  }

  child.on('error', (error: NodeJS.ErrnoException) => {
    // The same event tells that a signal could not be sent; that program still runs.
    if (child.pid === undefined) answer(neverStarted(error.message, MISSING.includes(error.code ?? '') && isFolder(options.cwd)))
  })
  child.on('exit', () => {
    // What came while this process was held up is read before the immediate, and after the timers.
    if (!ending) timers.push(setTimeout(() => setImmediate(() => answer({})), LEFT_OPEN_MS))
  })
  child.on('close', () => answer({}))
  if (child.pid === undefined) return

  running.add(child)
  options.started?.(child)
  if (options.inBackground) giveWay(child.pid)
  timers.push(
    setTimeout(() => {
      // What ended in time but left its output open has not overrun.
      timedOut = child.exitCode === null && child.signalCode === null
      end()
    }, options.timeoutMs),
  )
  options.signal?.addEventListener('abort', end, { once: true })
  // A program may end without reading what it was given.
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

/** Keeps the first `limit` bytes of an output and reads the rest away, so that the program is never held up by it. */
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
    // The decoder leaves out a character that the limit cut in two.
    text: () => new StringDecoder('utf8').write(Buffer.concat(kept)),
    /**
     * What a program left running (an opened document's viewer) would die of a closed output: it may
     * go on writing as much again, and never keeps this process alive.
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
    // It has ended already, or works as any other program does.
  }
}

/** Ends a program and, where it runs in a group of its own, all that it started. */
export function endTree(child: ChildProcess, signal: NodeJS.Signals, platform: NodeJS.Platform) {
  if (child.pid === undefined) return
  try {
    if (platform !== 'win32') process.kill(-child.pid, signal)
    else if (child.exitCode === null)
      spawn('taskkill', ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore' }).on('error', () => child.kill())
  } catch {
    // The whole group has ended already.
  }
}

function isFolder(folder: string | undefined) {
  return folder === undefined || (statSync(folder, { throwIfNoEntry: false })?.isDirectory() ?? false)
}

/** Programs do not outlive the process that waits for them. */
const running = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of running) {
    if (process.platform === 'win32') spawnSync('taskkill', ['/pid', String(child.pid), '/t', '/f'])
    else endTree(child, 'SIGKILL', process.platform)
  }
})
