import { mkdirSync, readlinkSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import path from 'node:path'
import { processMark, runningPid } from '@tesselwick/shared/processes/running-process.ts'
import { outputNow } from '@tesselwick/shared/processes/start-program.ts'
import { textAt } from '@tesselwick/shared/processes/text-at.ts'

/**
 * Ends a browser that an earlier app left behind, and records that this process starts the next one. An app that is killed while its
 * browser starts can't end it, and the browser doesn't always notice: it would then keep every later start from opening the profile.
 */
export function endLeftBrowser(profile: string): void {
  const starter = textAt(starterFile(profile))
  if (runningPid(starter) !== undefined) return
  if (starter) {
    const holder = holderOf(profile)
    if (holder !== undefined && commandOf(holder).includes(`--user-data-dir=${profile}`)) process.kill(holder, 'SIGKILL')
  }
  noteStarter(profile)
}

/**
 * Records that this process started the browser that has the profile. After a restart on a busy computer, the earlier app may still have
 * been ending when `endLeftBrowser` looked.
 */
export function noteStarter(profile: string): void {
  const file = starterFile(profile)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, processMark())
}

const starterFile = (profile: string) => path.join(path.dirname(profile), 'started-by')

/** The browser's own lock is a link that names its computer and process. Windows has no such lock, and releases the profile itself. */
function holderOf(profile: string): number | undefined {
  try {
    const [, host, pid] = /^(.*)-(\d+)$/.exec(readlinkSync(path.join(profile, 'SingletonLock'))) ?? []
    return host === hostname() ? Number(pid) : undefined
  } catch {
    return undefined // No browser uses the profile.
  }
}

/** Process ids are reused, so another program may run under this one now. */
function commandOf(pid: number): string {
  if (process.platform === 'linux') return textAt(`/proc/${pid}/cmdline`)
  try {
    return outputNow('ps', ['-ww', '-p', String(pid), '-o', 'args='], { timeout: 2000 })
  } catch {
    return '' // The process has ended.
  }
}
