import { spawn, type ChildProcess, type SpawnOptions } from 'node:child_process'
import type { Socket } from 'node:net'

export type ChildStart = {
  file: string
  args: string[]
  cwd: string
  env: Record<string, string>
  /** Descriptors are those of this process, and are closed by the caller. */
  stdio: ('ignore' | 'pipe' | number)[]
  /** Adds a socket from which the sandbox's launcher reads one byte once everything is set up. */
  isAwaited: boolean
}

export type ChildEnd = { exitCode: number } | { error: string }

export type StartedChild = {
  pid: number | undefined
  /** Whether the sandbox was set up. True at once for what isn't awaited. */
  stands: Promise<boolean>
  /** Never rejects. */
  ended: Promise<ChildEnd>
}

/** Starts a program in its own process group. */
export function startChild(
  { args, file, isAwaited, stdio, ...options }: ChildStart,
  more: Pick<SpawnOptions, 'windowsHide' | 'windowsVerbatimArguments'> = {},
): StartedChild & { child: ChildProcess } {
  const child = spawn(file, args, {
    ...options,
    ...more,
    detached: process.platform !== 'win32',
    stdio: [...stdio, ...(isAwaited ? ['pipe' as const] : [])],
  })
  const stands = isAwaited && child.pid !== undefined ? comesToStand(child.stdio.at(-1) as Socket) : Promise.resolve(true)
  return { child, pid: child.pid, stands, ended: endOf(child) }
}

/**
 * Whether a sandbox was set up. Its launcher reads one byte once everything is in place. If it ends earlier, the byte is left unread, which
 * the system reports as an error.
 */
function comesToStand(gate: Socket): Promise<boolean> {
  return new Promise((resolve) => {
    gate.on('end', () => resolve(true))
    gate.on('error', () => resolve(false))
    gate.on('close', () => resolve(false))
    gate.resume()
    gate.write('\n')
  })
}

/** The numbers of signals. A shell adds 128 to them for the exit status of a program ended by a signal. */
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

function endOf(child: ChildProcess): Promise<ChildEnd> {
  return new Promise((resolve) => {
    child.on('exit', (code, signal) => resolve({ exitCode: code ?? 128 + (SIGNAL_NUMBERS[signal ?? 'SIGKILL'] ?? 0) }))
    // This event also reports that a signal couldn't be sent, in which case the program is still running.
    child.on('error', (error) => {
      if (child.pid === undefined) resolve({ error: error.message })
    })
  })
}
