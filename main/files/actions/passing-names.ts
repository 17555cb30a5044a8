// How names begin that the app gives to files only while it works on them. All are hidden, and the next start clears what a
// stopped one left.

/** A copy on its way to its place. */
export const PLACING_PREFIX = '.tesselwick-placing-'
/** A copy that an undo took away, on its way to the trash. */
export const UNDONE_PREFIX = '.tesselwick-undone-'
