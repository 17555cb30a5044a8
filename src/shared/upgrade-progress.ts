/** How many chats of an earlier version were brought over, of how many. `all` is 0 until that is known. */
export type UpgradeProgress = { done: number; all: number }
