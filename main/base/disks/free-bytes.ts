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
