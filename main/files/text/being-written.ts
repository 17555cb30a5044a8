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

async function isOpenOnLinux(at: string): Promise<boolean> {
  const file = statSync(at, { bigint: true, throwIfNoEntry: false })
  if (!file) return false
  const name = path.basename(realFile(at))
  const isWriter = (process: string, handle: string) => {
    const link = `/proc/${process}/fd/${handle}`
    if (path.basename(readlinkSync(link)) !== name) return false
    // Compare the files themselves: a sandboxed program may know the file by another path.
    const open = statSync(link, { bigint: true })
    if (open.ino !== file.ino || open.dev !== file.dev) return false
    const flags = /^flags:\s*(\d+)/m.exec(readFileSync(`/proc/${process}/fdinfo/${handle}`, 'utf8'))?.[1] ?? '0'
    return (Number.parseInt(flags, 8) & ACCESS_MODE) === WRITE_ONLY
  }
  for (const process of await readdir('/proc')) {
    if (!/^\d+$/.test(process)) continue
    // Synchronous, because the kernel answers each call at once and there are thousands. Through the thread pool they would take ten times
    // as long.
    if (handlesOf(process).some((handle) => orNot(() => isWriter(process, handle)))) return true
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
