import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { PassThrough } from 'node:stream'
import { runProgramNow, startProgram } from '@tesselwick/shared/processes/start-program.ts'
import type { ProcessStart, StartedProcess } from '../driver/conversation.ts'

/** How long a process may take to exit on request before it is killed. */
const KILL_AFTER_MS = 2000

/** Starts Claude Code so that it, and everything it starts, ends with the app, even if the app crashes. */
export function startProcess(
  { args, command, cwd, env, signal }: ProcessStart,
  onStderr: (chunk: string) => void,
  onNotStarted = () => {},
): StartedProcess {
  let child: ChildProcess
  try {
    // Gives the process its own group, so that everything it starts can be ended too.
    child = startProgram(command, args, { cwd, env, detached: process.platform !== 'win32', stdio: 'pipe' })
  } catch (error) {
    onNotStarted()
    onStderr(String(error))
    return notStarted(Promise.resolve())
  }
  if (child.pid === undefined) onNotStarted()
  const { stderr, stdin, stdout } = child
  // If too many files are open, the process can't start and has no streams either.
  if (!stderr || !stdin || !stdout) return notStarted(once(child, 'error').then(([error]) => onStderr(String(error))))
  const stopped = Promise.withResolvers<void>()
  const guard = child.pid === undefined ? undefined : startGuard(child.pid)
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
    // Processes that it left behind would keep its output open.
    endGroup(child, 'SIGKILL')
    guard?.stdin?.end('ended\n')
  })
  child.on('close', letGo)
  child.on('error', (error) => {
    onStderr(error.message)
    // The event also occurs if a signal couldn't be sent. In that case the process is still running.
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

/** Ends the process group if the guard's input closes without a word, which happens only if the app was killed. */
const GUARD = 'read -r word || { kill -s TERM -- "-$1"; sleep 2; kill -s KILL -- "-$1"; } 2>/dev/null'

function startGuard(pid: number): ChildProcess | undefined {
  // On Windows, Claude Code exits by itself when its input closes.
  if (process.platform === 'win32') return undefined
  const guard = startProgram('/bin/sh', ['-c', GUARD, 'sh', String(pid)], {
    cwd: '/',
    detached: true,
    env: {},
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
    else if (child.exitCode === null) runProgramNow('taskkill', ['/pid', String(child.pid), '/t', '/f'])
  } catch {
    // The whole group has already ended.
  }
}

const running = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of running) endGroup(child, 'SIGKILL')
})
