import { readFileSync, readlinkSync } from 'node:fs'
import path from 'node:path'
import { outputNow } from './start-program.ts'

// Process ids are reused after a while, and right after a restart of the computer. So every note about a process that a later process will
// read also says when that process started.

const ASK_TIMEOUT_MS = 5000
/** How much start times may differ where they come from the clock, which the process that writes the mark reads a moment later. */
const START_SLACK_MS = 3000

type Asked = {
  platform?: NodeJS.Platform
  /** Runs a system tool and waits for it, because the launch needs the answer at once. Throws if the tool fails. */
  ask?: (program: string, args: string[]) => string
  readLink?: (file: string) => string
  readFile?: (file: string) => string
}

/**
 * A note that identifies a process: its id on the first line, its start on the second. Pass `startedAt` for a process that has just been
 * started, to avoid asking the system.
 */
export function processMark(pid: number = process.pid, startedAt?: number, asked: Asked = {}): string {
  const { platform = process.platform } = asked
  const byClock = startedAt ?? (pid === process.pid ? performance.timeOrigin : undefined)
  const start = platform === 'linux' || byClock === undefined ? startOf(pid, asked) : String(Math.round(byClock))
  return start === undefined ? String(pid) : `${pid}\n${start}`
}

/** The process id in a mark, if that very process is still running. */
export function runningPid(mark: string, asked: Asked = {}): number | undefined {
  const [id, noted] = mark.split('\n')
  const pid = /^\d+$/.test(id.trim()) ? Number(id) : 0
  if (pid <= 0 || !isProcessAlive(pid)) return undefined
  const start = startOf(pid, asked)
  if (noted && start !== undefined) return isSameStart(noted, start, asked.platform) ? pid : undefined
  // The system can't say, or the mark doesn't: the process may be another one of this app.
  const program = executableNameOf(pid, asked)
  return program === undefined || program.toLowerCase() === path.basename(process.execPath).toLowerCase() ? pid : undefined
}

/** Whether the computer has restarted since a mark was made. Undefined if the mark doesn't say. */
export function isOfEarlierBoot(mark: string, { platform = process.platform, readFile = readText }: Asked = {}): boolean | undefined {
  const boot = platform === 'linux' ? /\n(\w+):/.exec(mark)?.[1] : undefined
  return boot === undefined ? undefined : boot !== bootId(readFile)
}

/**
 * A process of another user counts as alive: it exists, but may not be signalled. One that has ended doesn't, although on Linux it keeps its id
 * until its parent has collected it, which may never happen.
 */
export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EPERM') return false
  }
  return process.platform !== 'linux' || !hasEnded(statOf(pid, readText))
}

/** What Linux says of a process, from its state on. Nothing if it says nothing, for example of other users' processes. */
function statOf(pid: number, readFile: (file: string) => string): string[] | undefined {
  try {
    return readFile(`/proc/${pid}/stat`)
      .replace(/^.*\) /s, '')
      .split(' ')
  } catch {
    return undefined
  }
}
const hasEnded = (stat: readonly string[] | undefined) => stat !== undefined && ['X', 'Z'].includes(stat[0])

const isSameStart = (noted: string, start: string, platform: NodeJS.Platform = process.platform) =>
  platform === 'linux' ? noted === start : Math.abs(Number(noted) - Number(start)) <= START_SLACK_MS

/** A process's start time in the system's own format. Empty if the process has ended, nothing if the system can't say. */
function startOf(pid: number, { platform = process.platform, ask = askSystem, readFile = readText }: Asked): string | undefined {
  try {
    if (platform === 'linux') {
      const stat = statOf(pid, readFile)
      if (hasEnded(stat)) return ''
      return stat && `${bootId(readFile)}:${stat[19]}`
    }
    const told =
      platform === 'win32'
        ? ask('powershell', ['-NoProfile', '-Command', `(Get-Process -Id ${pid}).StartTime.ToUniversalTime().ToString('o')`])
        : `${ask('ps', ['-p', String(pid), '-o', 'lstart=']).trim()} UTC`
    const start = Date.parse(told.trim())
    return Number.isNaN(start) ? undefined : String(start)
  } catch {
    return undefined
  }
}

/** The name of the program that a process runs. Empty if there is no such process, nothing if the system can't say. */
export function executableNameOf(pid: number, asked: Asked = {}): string | undefined {
  const { platform = process.platform, ask = askSystem, readLink = readlinkSync } = asked
  try {
    if (platform === 'linux') {
      // The name of the thread doesn't tell. A program that has been updated since is marked as deleted.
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

const bootId = (readFile: (file: string) => string) => readFile('/proc/sys/kernel/random/boot_id').slice(0, 8)
const readText = (file: string) => readFileSync(file, 'utf8')

const askSystem = (program: string, args: string[]) =>
  // Always use the same language and time zone, so that times compare equal wherever the person has travelled.
  outputNow(program, args, { env: { ...process.env, LC_ALL: 'C', TZ: 'UTC' }, timeout: ASK_TIMEOUT_MS })
