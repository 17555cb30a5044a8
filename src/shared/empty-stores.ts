import type { BookmarksSnapshot } from './bookmarks.ts'
import type { DraftsSnapshot } from './drafts.ts'

// What there is before the workspace has opened. It stands apart from the stores' schemas, which would make every window's bridge heavy.

export const NO_BOOKMARKS: BookmarksSnapshot = { acks: {}, bookmarks: [] }
export const NO_DRAFTS: DraftsSnapshot = { acks: {}, areAllHere: false, drafts: [] }
