/** A disk without enough room for an upgrade. */
export type LackingRoom = {
  bytes: number
  /** The system's own disk may have no name. */
  disk?: string
  /** Whether the person has tried again in vain. */
  isStill: boolean
}

/** How many chats of an earlier version have been converted, and how many there are. `all` is 0 until that is known. */
export type UpgradeProgress = {
  done: number
  all: number
  /** Set while nothing has begun and the person is asked what to do. */
  lacking?: LackingRoom
}

/** The disk in a sentence such as "There isn’t enough room on …". */
export const lackingDisk = ({ disk }: Pick<LackingRoom, 'disk'>): string => (disk ? `“${disk}”` : 'this computer’s disk')
