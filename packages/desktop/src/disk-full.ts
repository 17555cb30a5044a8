import { statfsSync } from 'node:fs'
import { DesktopError } from './desktop-error.ts'

/** Below this, the browser cannot write its profile. */
const LEAST_FREE_BYTES = 20 * 1024 * 1024

/** A browser on a full disk may open its windows all the same, and then lose what is done in them. */
export const isFull = (folder: string): boolean => freeBytes(folder) < LEAST_FREE_BYTES

export function diskFull(cause?: unknown): DesktopError {
  return new DesktopError('disk-full', 'The disk is full: make some room and start Tesselwick again. Nothing was lost.', { cause })
}

export function freeBytes(folder: string): number {
  try {
    const { bavail, bsize } = statfsSync(folder)
    return bavail * bsize
  } catch {
    return Infinity // No such folder, or no way to tell: not the reason.
  }
}
