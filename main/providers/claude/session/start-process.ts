import { spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { PassThrough } from 'node:stream'
import type { ProcessStart, StartedProcess } from '../driver/conversation.ts'

/** How long a process that was asked to end may take before it is killed. */
const KILL_AFTER_MS = 2000

/** Starts Claude Code so that it and all it starts end with the app, however that ends. */
export function startProcess({ args, command, cwd, env, signal }: ProcessStart, onStderr: (chunk: string) => void): StartedProcess {
  let child: ChildProcess
  try {
    // A group of its own, so that what it starts can be ended with it.
    child = spawn(command, args, { cwd, env, detached: process.platform !== 'win32', stdio: 'pipe', windowsHide: true })
  } catch (error) {
    onStderr(String(error))
    return notStarted(Promise.resolve())
  }
  const { stderr, stdin, stdout } = child
  // With too many files open, no process starts, and there is no way to one either.
  if (!stderr || !stdin || !stdout) return notStarted(once(child, 'error').then(([error]) => onStderr(String(error))))
  const stopped = Promise.withResolvers<void>()
  const guard = child.pid === undefined ? undefined : startGuard(child.pid, env.PATH)
  const end = () => {
    endGroup(child, 'SIGTERM')
    setTimeout(() => endGroup(child, 'SIGKILL'), KILL_AFTER_MS).unref()
  }
  const letGo = () => {
    running.delete(child)
    signal.removeEventListener('abort', end)
    stopped.resolve()
  }

  running.add(child)
  stderr.setEncoding('utf8').on('data', onStderr)
  child.on('exit', () => {
    // Something it left behind would hold its output open.
    endGroup(child, 'SIGKILL')
    guard?.stdin?.end('ended\n')
  })
  child.on('close', letGo)
  child.on('error', (error) => {
    onStderr(error.message)
    // The same event tells that a signal could not be sent; that process still runs.
    if (child.pid === undefined) letGo()
  })
  if (signal.aborted) end()
  else signal.addEventListener('abort', end, { once: true })
  return { stdin, stdout, stopped: stopped.promise }
}

const notStarted = (stopped: Promise<void>): StartedProcess => ({
  stdin: new PassThrough().resume(),
  stdout: new PassThrough().end(),
  stopped,
})

/** Its input closes without a word only when the app was killed. */
const GUARD = 'read -r word || { kill -s TERM -- "-$1"; sleep 2; kill -s KILL -- "-$1"; } 2>/dev/null'

function startGuard(pid: number, PATH = '/usr/bin:/bin'): ChildProcess | undefined {
  // On Windows Claude Code is left to end by itself once its input closes.
  if (process.platform === 'win32') return undefined
  const guard: ChildProcess = spawn('/bin/sh', ['-c', GUARD, 'sh', String(pid)], {
    cwd: '/',
    detached: true,
    env: { PATH },
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  guard.on('error', () => {})
  guard.stdin?.on('error', () => {})
  guard.unref()
  return guard
}

function endGroup(child: ChildProcess, signal: NodeJS.Signals) {
  if (child.pid === undefined) return
  try {
    if (process.platform !== 'win32') process.kill(-child.pid, signal)
    else if (child.exitCode === null) spawnSync('taskkill', ['/pid', String(child.pid), '/t', '/f'])
  } catch {
    // The whole group has ended already.
  }
}

const running = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of running) endGroup(child, 'SIGKILL')
})
