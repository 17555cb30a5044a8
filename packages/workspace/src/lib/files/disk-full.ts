import os from 'node:os'

const MAX_CAUSES = 8
const FULL_CODES: ReadonlySet<unknown> = new Set(['ENOSPC', 'EDQUOT'])
/** Node.js has no name for an error about used-up disk quota, only its number. */
const QUOTA_ERRNO = -os.constants.errno.EDQUOT

/** Whether the system refused a write because the disk is full or the person's share of it is used up. Also judges an error's causes. */
export function isDiskFull(error: unknown): boolean {
  let link = error
  for (let depth = 0; depth < MAX_CAUSES && link instanceof Error; depth++) {
    const { code, errno } = link as NodeJS.ErrnoException
    if (FULL_CODES.has(code) || errno === QUOTA_ERRNO) return true
    link = link.cause
  }
  return false
}
