import { statfsSync } from 'node:fs'
import { DesktopError } from './desktop-error.ts'

/** Below this, the browser can't write its profile. */
const LEAST_FREE_BYTES = 20 * 1024 * 1024

/** On a full disk, a browser may still open its windows, and then lose what is done in them. */
export const isFull = (folder: string): boolean => freeBytes(folder) < LEAST_FREE_BYTES

export function diskFull(cause?: unknown): DesktopError {
  return new DesktopError('disk-full', 'The disk is full: make some room and start Tesselwick again. Nothing was lost.', { cause })
}

export function freeBytes(folder: string): number {
  try {
    const { bavail, bsize } = statfsSync(folder)
    return bavail * bsize
  } catch {
    return Infinity // Without a folder to measure, the disk can't be blamed.
  }
}
