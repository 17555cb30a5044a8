import path from 'node:path'
import { statsAt } from '../../../../permissions/places/host-paths.ts'

const WRITABLE_BY_OTHERS = 0o022

/** Read only once, because the interpreter hides the environment from whatever runs under its commands. */
export const SYSTEM_ROOT = process.env['SystemRoot']

type SystemPlace = { platform?: NodeJS.Platform; systemRoot?: string | undefined }

/** Whether a program can only have been put there or changed by the system, and by nothing that runs as the person. */
export function systemOwned(program: string, { platform = process.platform, systemRoot = SYSTEM_ROOT }: SystemPlace = {}): boolean {
  if (platform === 'win32') {
    if (!systemRoot) return false
    const folder = path.win32.dirname(path.win32.resolve(program))
    return folder.toLowerCase() === path.win32.resolve(systemRoot, 'System32').toLowerCase()
  }
  const stats = statsAt(program)
  return stats !== undefined && stats.uid === 0 && (stats.mode & WRITABLE_BY_OTHERS) === 0
}
