import type { BookmarksSnapshot } from './bookmarks.ts'
import type { DraftsSnapshot } from './drafts.ts'

// The stores' content before the workspace has opened. It is separate from the stores' schemas, which would make every window's bridge
// large.

export const NO_BOOKMARKS: BookmarksSnapshot = { acks: {}, bookmarks: [] }
export const NO_DRAFTS: DraftsSnapshot = { acks: {}, areAllHere: false, drafts: [] }
