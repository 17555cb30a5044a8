import { readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { runProgram } from '../../base/run-program.ts'
import { realFile } from './write-whole.ts'

const ACCESS_MODE = 3
const WRITE_ONLY = 1
const LOOK_LIMIT_MS = 2000

/**
 * Whether another program has a file open for writing, such as one whose output is redirected to it. If the file were replaced, everything
 * that the program still writes would be lost. Programs that have it open for reading and writing don't count. On Windows, an open file
 * can't be replaced anyway.
 */
export function isBeingWritten(at: string, platform: NodeJS.Platform = process.platform): Promise<boolean> {
  if (platform === 'linux') return isOpenOnLinux(at)
  return platform === 'darwin' ? isOpenOnMac(at) : Promise.resolve(false)
}

/**
 * Looks once for all files that other programs have open to write, whether they also read them or not, and returns a check for single ones.
 * If such a file were replaced, its program would go on with the old one: a database would lose everything that is entered from then on.
 */
export async function openToWrite(platform: NodeJS.Platform = process.platform): Promise<(at: string) => boolean> {
  const open = new Set<string>()
  if (platform === 'linux')
    await someHandle((handle) => {
      if (handle.process !== `${process.pid}` && path.isAbsolute(readlinkSync(handle.link)) && modeOf(handle)) open.add(markOf(handle.link))
      return false
    })
  if (platform === 'darwin') {
    const user = `${process.getuid?.()}`
    const { stdout } = await runProgram('/usr/sbin/lsof', ['-nPw', '-FaDi', '-a', '-u', user, '-p', `^${process.pid}`], {
      timeoutMs: LOOK_LIMIT_MS,
    })
    for (const [, device, file] of stdout.matchAll(/^a[uw]\n(?:D(.+)\n)i(\d+)$/gm)) open.add(`${Number(device)}/${file}`)
  }
  return (at) => open.size > 0 && orNot(() => open.has(markOf(at)))
}

function markOf(at: string): string {
  const { dev, ino } = statSync(at, { bigint: true })
  return `${dev}/${ino}`
}

async function isOpenOnLinux(at: string): Promise<boolean> {
  const file = orNot(() => markOf(at))
  if (!file) return false
  const name = path.basename(realFile(at))
  // Compare the files themselves: a sandboxed program may know the file by another path.
  return someHandle(
    (handle) => path.basename(readlinkSync(handle.link)) === name && markOf(handle.link) === file && modeOf(handle) === WRITE_ONLY,
  )
}

type Handle = { link: string; process: string; number: string }

/** Whether the handle may only be read (0), only be written or both. */
function modeOf({ number, process }: Handle): number {
  const flags = /^flags:\s*(\d+)/m.exec(readFileSync(`/proc/${process}/fdinfo/${number}`, 'utf8'))?.[1] ?? '0'
  return Number.parseInt(flags, 8) & ACCESS_MODE
}

/** Whether this is true of any handle that a program of this account has open on Linux. */
async function someHandle(isIt: (handle: Handle) => boolean): Promise<boolean> {
  for (const process of await readdir('/proc')) {
    if (!/^\d+$/.test(process)) continue
    // Synchronous, because the kernel answers each call at once and there are thousands. Through the thread pool they would take ten times
    // as long.
    if (handlesOf(process).some((number) => orNot(() => isIt({ link: `/proc/${process}/fd/${number}`, process, number })))) return true
    await new Promise(setImmediate)
  }
  return false
}

/** Empty if the program has ended or belongs to another account. */
const handlesOf = (process: string): string[] => orNot(() => readdirSync(`/proc/${process}/fd`)) || []

function orNot<Answer>(look: () => Answer): Answer | false {
  try {
    return look()
  } catch {
    // The program has closed the file in the meantime.
    return false
  }
}

async function isOpenOnMac(at: string): Promise<boolean> {
  const { stdout } = await runProgram('/usr/sbin/lsof', ['-Fa', '--', at], { timeoutMs: LOOK_LIMIT_MS })
  return /^aw/m.test(stdout)
}
