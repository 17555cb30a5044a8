import { execFileSync } from 'node:child_process'
import { readlinkSync } from 'node:fs'
import path from 'node:path'

const ASK_TIMEOUT_MS = 5000

/** One that another user owns counts as alive: it is there, and may not be signalled. */
export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

type Asked = {
  platform?: NodeJS.Platform
  /** Runs a system's tool to its end, at once: what asks stands in the middle of the launch. Throws when it fails. */
  ask?: (program: string, args: string[]) => string
  readLink?: (file: string) => string
}

/** The name of the program that a process runs: empty when there is no such process, none when the system would not say. */
export function executableNameOf(pid: number, asked: Asked = {}): string | undefined {
  const { platform = process.platform, ask = askSystem, readLink = readlinkSync } = asked
  try {
    if (platform === 'linux') {
      // The thread's own name says nothing, and a program that was updated meanwhile is marked as deleted.
      return path.posix.basename(readLink(`/proc/${pid}/exe`).replace(/ \(deleted\)$/, ''))
    }
    if (platform === 'win32') {
      const row = /^"([^"]+)","(\d+)"/m.exec(ask('tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']))
      return row && Number(row[2]) === pid ? row[1] : ''
    }
    return path.posix.basename(ask('ps', ['-p', String(pid), '-o', 'comm=']).trim())
  } catch {
    // The tool is missing, hangs or refuses: the caller takes the careful answer.
    return undefined
  }
}

const askSystem = (program: string, args: string[]) =>
  execFileSync(program, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'], timeout: ASK_TIMEOUT_MS, windowsHide: true })

/** Whether a process id that was written down by this app still names it: ids are used again after a while. */
export function isStillRunning(pid: number, program: string = path.basename(process.execPath)): boolean {
  if (!isProcessAlive(pid)) return false
  const name = executableNameOf(pid)
  return name === undefined || name.toLowerCase() === program.toLowerCase()
}
