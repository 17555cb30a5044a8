// Prefixes for files that exist only while the app works on them. All are hidden. If the app stops in between, the next start clears them.

/** A copy on its way to its place. */
export const PLACING_PREFIX = '.tesselwick-placing-'
/** A copy that was undone, on its way to the trash. */
export const UNDONE_PREFIX = '.tesselwick-undone-'

export const isPassingName = (name: string): boolean => name.startsWith(PLACING_PREFIX) || name.startsWith(UNDONE_PREFIX)
