import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'

const MAX_CAUSES = 8
/** SQLite's error codes for a full disk. Code 14 is included because SQLite then can't open its journal. */
const FULL_DATABASE_CODES: ReadonlySet<number> = new Set([13, 14])
const FULL_DISK_WORDS = /no space left on device|not enough space on the disk/

/** Whether a write failed because the disk is full, judged by the error and its causes. */
export function isStorageFullError(error: unknown): boolean {
  if (isDiskFull(error)) return true
  let link = error
  for (let depth = 0; depth < MAX_CAUSES; depth++) {
    if (!(link instanceof Error)) return false
    const { code, errcode } = link as { code?: unknown; errcode?: unknown }
    if (code === 'SQLITE_FULL') return true
    if (typeof errcode === 'number' && FULL_DATABASE_CODES.has(errcode & 0xff)) return true
    if (FULL_DISK_WORDS.test(link.message.toLowerCase())) return true
    link = link.cause
  }
  return false
}
