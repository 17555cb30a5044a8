import { existsSync, readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { runProgram } from '../../base/run-program.ts'
import { realFile } from './write-whole.ts'

const ACCESS_MODE = 3
const READ_ONLY = 0
const WRITE_ONLY = 1
const LOOK_LIMIT_MS = 2000

/**
 * Whether another program has a file open for writing, such as one whose output is redirected to it. If the file were replaced, everything
 * that the program still writes would be lost. Programs that have it open for reading and writing don't count. On Windows, an open file
 * can't be replaced anyway.
 */
export async function isBeingWritten(at: string, platform: NodeJS.Platform = process.platform): Promise<boolean> {
  if (platform === 'linux') return existsSync(at) && (await openOnLinux())(realFile(at), (mode) => mode === WRITE_ONLY)
  return platform === 'darwin' && isOpenOnMac(at)
}

/**
 * Looks once at what programs have open to write, whether they also read it or not, and returns a check for real paths. Databases are open
 * like this: if one were replaced, all that its program is given from then on would be lost.
 */
export async function openToWrite(platform: NodeJS.Platform = process.platform): Promise<(at: string) => boolean> {
  if (platform === 'linux') {
    const isOpen = await openOnLinux()
    return (at) => isOpen(at, (mode) => mode !== READ_ONLY)
  }
  if (platform !== 'darwin') return () => false
  const ofUser = ['-nPw', '-FaDi', '-u', `${process.getuid?.()}`]
  const { stdout } = await runProgram('/usr/sbin/lsof', ofUser, { timeoutMs: LOOK_LIMIT_MS })
  const open = new Set(Array.from(stdout.matchAll(/^a[uw]\nD(.+)\ni(\d+)$/gm), ([, disk, file]) => `${Number(disk)}/${file}`))
  return (at) => orNot(() => open.has(markOf(at)))
}

function markOf(at: string): string {
  const { dev, ino } = statSync(at, { bigint: true })
  return `${dev}/${ino}`
}

/** Returns a check for a file with its real name. Looks only at open files of that name, since others may lie on a disk that gives no answer. */
async function openOnLinux(): Promise<(at: string, counts: (mode: number) => boolean) => boolean> {
  const byName = new Map<string, string[]>()
  for (const process of await readdir('/proc')) {
    if (!/^\d+$/.test(process)) continue
    // Synchronous, because the kernel answers each call at once and there are thousands. Through the thread pool they would take ten times
    // as long.
    for (const number of handlesOf(process)) {
      const handle = `${process}/fd/${number}`
      const at = orNot(() => readlinkSync(`/proc/${handle}`))
      if (at && path.isAbsolute(at)) byName.getOrInsertComputed(path.basename(at), () => []).push(handle)
    }
    await new Promise(setImmediate)
  }
  // Compare the files themselves: a sandboxed program may know the file by another path.
  return (at, counts) =>
    byName.get(path.basename(at))?.some((handle) => orNot(() => markOf(`/proc/${handle}`) === markOf(at) && counts(modeOf(handle)))) ??
    false
}

function modeOf(handle: string): number {
  const flags = /^flags:\s*(\d+)/m.exec(readFileSync(`/proc/${handle.replace('fd', 'fdinfo')}`, 'utf8'))?.[1] ?? '0'
  return Number.parseInt(flags, 8) & ACCESS_MODE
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
