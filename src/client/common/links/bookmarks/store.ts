import { applyBookmarkOps, NO_BOOKMARKS, type BookmarkOp, type BookmarksSnapshot } from '../../../../shared/bookmarks.ts'
import { api } from '../../base/bridge-api.ts'
import { createOpMirror, memoryMirrorBridge } from '../../base/op-mirror.ts'

const bridge =
  api?.bookmarks ??
  memoryMirrorBridge(NO_BOOKMARKS, (snapshot: BookmarksSnapshot, ops: readonly BookmarkOp[]) => ({
    ...snapshot,
    bookmarks: applyBookmarkOps(snapshot.bookmarks, ops),
  }))
const mirror = createOpMirror(bridge, ({ bookmarks }: BookmarksSnapshot, ops: readonly BookmarkOp[]) => applyBookmarkOps(bookmarks, ops))

/** The bookmarks in order, including this window's unsaved changes. */
export const bookmarksAtom = mirror.shownAtom

/** Shows changes at once. Settles when they are written, and rejects if they were refused. */
export const applyBookmarkOpsAtom = mirror.applyOpsAtom
