import { freeBytes } from '@tesselwick/shared/processes/free-bytes.ts'

export { freeBytes }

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
