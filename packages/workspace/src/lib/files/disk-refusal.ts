import os from 'node:os'
import type { DiskRefusal } from '@tesselwick/shared/refusing-disk.ts'

const CODES: Readonly<Record<string, DiskRefusal>> = {
  ENOSPC: 'full',
  EDQUOT: 'full',
  EROFS: 'read-only',
  // Whoever writes has the folder already. If that is missing, it was renamed, or its disk is gone.
  ENOENT: 'away',
  ENOTDIR: 'away',
  ENODEV: 'away',
  ENXIO: 'away',
  ENOTCONN: 'away',
  ESTALE: 'away',
  EIO: 'failing',
  ETIMEDOUT: 'silent',
  EHOSTDOWN: 'silent',
  EHOSTUNREACH: 'silent',
  EBUSY: 'silent',
  EACCES: 'forbidden',
  EPERM: 'forbidden',
}
/** Node.js has no name for an error about used-up disk quota, only its number. */
const QUOTA_ERRNO = -os.constants.errno.EDQUOT
const MAX_CAUSES = 8

/**
 * Why the disk refused a write, judged by the error and its causes. Undefined if something else went wrong, which would go wrong again. What a
 * disk refused is worth keeping elsewhere until it takes it.
 */
export function diskRefusalOf(error: unknown): DiskRefusal | undefined {
  let link = error
  for (let depth = 0; depth < MAX_CAUSES && link instanceof Error; depth++) {
    const { code, errno } = link as NodeJS.ErrnoException
    const refusal = errno === QUOTA_ERRNO ? 'full' : typeof code === 'string' && Object.hasOwn(CODES, code) ? CODES[code] : undefined
    if (refusal) return refusal
    link = link.cause
  }
  return undefined
}

/** Whether the disk is full, or the person's share of it is used up. */
export const isDiskFull = (error: unknown): boolean => diskRefusalOf(error) === 'full'
