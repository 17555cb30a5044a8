import { statfsSync } from 'node:fs'

/** Returns the free space of the disk with this folder. Returns nothing if the disk doesn't say, like many network drives. */
export function freeBytes(folder: string): number | undefined {
  try {
    const { bavail, blocks, bsize } = statfsSync(folder)
    return blocks > 0 ? bavail * bsize : undefined
  } catch {
    // The next write will report the problem.
    return undefined
  }
}

/** Whether there is room for a copy that nobody has asked for. Some has to be left for everything else. */
export const hasRoomForCopy = (folder: string, bytes: number): boolean => bytes <= (freeBytes(folder) ?? Infinity) * 0.9

/** What always stays free for everybody else. */
const LEFT_FREE_BYTES = 2 * 1024 ** 3

/**
 * Whether something that is only kept in case may take so much of a disk: at most half of what is free, and never the last of it. `taken` is
 * what such things take already.
 */
export const isSpareRoom = (free: number | undefined, more: number, taken = 0): boolean =>
  free === undefined || (taken + more <= free / 2 && free - more >= LEFT_FREE_BYTES)
