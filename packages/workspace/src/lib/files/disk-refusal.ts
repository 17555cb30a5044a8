import type { DiskRefusal } from '@tesselwick/shared/refusing-disk.ts'
import { causeOf, type SystemCause } from '@tesselwick/shared/system-errors.ts'

const REFUSALS: Readonly<Partial<Record<SystemCause, DiskRefusal>>> = {
  away: 'away',
  failing: 'failing',
  forbidden: 'forbidden',
  full: 'full',
  // Whoever writes has the folder already. If that is missing, it was renamed, or its disk is gone.
  gone: 'away',
  'in use': 'silent',
  lost: 'away',
  'no folder': 'away',
  'read-only': 'read-only',
  silent: 'silent',
  unreachable: 'silent',
  'used up': 'full',
}
const MAX_CAUSES = 8

/**
 * Why the disk refused a write, judged by the error and its causes. Undefined if something else went wrong, which would go wrong again. What a
 * disk refused is worth keeping elsewhere until it takes it.
 */
export function diskRefusalOf(error: unknown): DiskRefusal | undefined {
  let link = error
  for (let depth = 0; depth < MAX_CAUSES && link instanceof Error; depth++) {
    const cause = causeOf(link)
    if (cause && REFUSALS[cause]) return REFUSALS[cause]
    link = link.cause
  }
  return undefined
}

/** Whether the disk is full, or the person's share of it is used up. */
export const isDiskFull = (error: unknown): boolean => diskRefusalOf(error) === 'full'
