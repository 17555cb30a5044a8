import { execFileSync } from 'node:child_process'
import { readFileSync, readlinkSync } from 'node:fs'
import path from 'node:path'

// Process ids are used again after a while, and after a restart of the computer at once. So whatever is written down about a
// process, to be judged by a later one, says when that process started.

const ASK_TIMEOUT_MS = 5000
/** Where the system tells a start by the clock, and whoever notes it reads the clock a moment later. */
const START_SLACK_MS = 3000

type Asked = {
  platform?: NodeJS.Platform
  /** Runs a system's tool to its end, at once: what asks stands in the middle of the launch. Throws when it fails. */
  ask?: (program: string, args: string[]) => string
  readLink?: (file: string) => string
  readFile?: (file: string) => string
}

/**
 * A process as it can be written down: its id on the first line, its start on the second. `startedAt` is for one that was started
 * just now; it saves asking the system.
 */
export function processMark(pid: number = process.pid, startedAt?: number, asked: Asked = {}): string {
  const { platform = process.platform } = asked
  const byClock = startedAt ?? (pid === process.pid ? performance.timeOrigin : undefined)
  const start = platform === 'linux' || byClock === undefined ? startOf(pid, asked) : String(Math.round(byClock))
  return start === undefined ? String(pid) : `${pid}\n${start}`
}

/** The id that a mark names, as long as the process that it was made for still runs. */
export function runningPid(mark: string, asked: Asked = {}): number | undefined {
  const [id, noted] = mark.split('\n')
  const pid = /^\d+$/.test(id.trim()) ? Number(id) : 0
  if (pid <= 0 || !isProcessAlive(pid)) return undefined
  const start = startOf(pid, asked)
  if (noted && start !== undefined) return isSameStart(noted, start, asked.platform) ? pid : undefined
  // The system would not say, or whoever made the mark did not: it may be another of this app's processes.
  const program = executableNameOf(pid, asked)
  return program === undefined || program.toLowerCase() === path.basename(process.execPath).toLowerCase() ? pid : undefined
}

/** Whether the computer has started since a mark was made; nothing where the mark does not say. */
export function isOfEarlierBoot(mark: string, { platform = process.platform, readFile = readText }: Asked = {}): boolean | undefined {
  const boot = platform === 'linux' ? /\n(\w+):/.exec(mark)?.[1] : undefined
  return boot === undefined ? undefined : boot !== bootId(readFile)
}

/** One that another user owns counts as alive: it is there, and may not be signalled. */
export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

const isSameStart = (noted: string, start: string, platform: NodeJS.Platform = process.platform) =>
  platform === 'linux' ? noted === start : Math.abs(Number(noted) - Number(start)) <= START_SLACK_MS

/** When a process started, in the system's own terms: empty for one that has ended, nothing when the system would not say. */
function startOf(pid: number, { platform = process.platform, ask = askSystem, readFile = readText }: Asked): string | undefined {
  try {
    if (platform === 'linux') {
      const fields = readFile(`/proc/${pid}/stat`)
        .replace(/^.*\) /s, '')
        .split(' ')
      // Nobody has heard of its end yet, which may stay so for ever.
      if (fields[0] === 'Z' || fields[0] === 'X') return ''
      return `${bootId(readFile)}:${fields[19]}`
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

const bootId = (readFile: (file: string) => string) => readFile('/proc/sys/kernel/random/boot_id').slice(0, 8)
const readText = (file: string) => readFileSync(file, 'utf8')

const askSystem = (program: string, args: string[]) =>
  execFileSync(program, args, {
    encoding: 'utf8',
    // Times in one language and one zone, wherever the person has travelled since.
    env: { ...process.env, LC_ALL: 'C', TZ: 'UTC' },
    stdio: ['ignore', 'pipe', 'ignore'],
    timeout: ASK_TIMEOUT_MS,
    windowsHide: true,
  })
