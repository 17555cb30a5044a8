/** How many chats of an earlier version have been converted, and how many there are. `all` is 0 until that is known. */
export type UpgradeProgress = { done: number; all: number }
