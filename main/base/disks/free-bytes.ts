import { freeBytes } from '@tesselwick/shared/processes/free-bytes.ts'

export { freeBytes }

/** Whether there is room for a copy that nobody has asked for. Some has to be left for everything else. */
export const hasRoomForCopy = (folder: string, bytes: number): boolean => bytes <= (freeBytes(folder) ?? Infinity) * 0.9

/** What has to stay free for everybody else if something large is kept. */
const LEFT_FREE_BYTES = 2 * 1024 ** 3

/** Many small things together must leave this much, or nobody could note what is kept, nor put it back. */
const ALWAYS_FREE_BYTES = 50 * 1024 ** 2

/** Whether something of this size may be kept in case the person wants it back: a tenth of what is free, and more if enough is left. */
export const mayKeep = (free: number | undefined, bytes: number): boolean =>
  free === undefined || bytes === 0 || (bytes <= free / 10 && free - bytes >= ALWAYS_FREE_BYTES) || free - bytes >= LEFT_FREE_BYTES

export const SHORT_BYTES: number = 500 * 1024 ** 2

/** Whether so little is free that the oldest of such things have to go. */
export const isShort = (free: number | undefined): boolean => free !== undefined && free < SHORT_BYTES
