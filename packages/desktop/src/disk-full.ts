import { freeBytes } from '@tesselwick/shared/processes/free-bytes.ts'
import { DesktopError } from './desktop-error.ts'

/** Below this, the browser can't write its profile. */
const LEAST_FREE_BYTES = 20 * 1024 * 1024

/** On a full disk, a browser may still open its windows, and then lose what is done in them. */
export const isFull = (folder: string): boolean => (freeBytes(folder) ?? Infinity) < LEAST_FREE_BYTES

export function diskFull(cause?: unknown): DesktopError {
  return new DesktopError('disk-full', 'The disk is full: make some room and start Tesselwick again. Nothing was lost.', { cause })
}
