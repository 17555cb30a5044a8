import { z } from 'zod'
import { createBatchSchema, type OpBatch, type Snapshot } from './op-batches.ts'

export const BookmarkSchema = z.object({
  id: z.string().min(1),
  /** The position in the list. Smaller numbers come first. */
  order: z.number(),
  /** May be empty. */
  title: z.string(),
  url: z.string(),
})
export type Bookmark = z.infer<typeof BookmarkSchema>

const BookmarkOpSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('add'), bookmark: BookmarkSchema }),
  z.object({ type: z.literal('move'), id: z.string(), order: z.number() }),
  z.object({ type: z.literal('remove'), id: z.string() }),
  z.object({ type: z.literal('rename'), id: z.string(), title: z.string() }),
])
export type BookmarkOp = z.infer<typeof BookmarkOpSchema>

export const BookmarkBatchSchema = createBatchSchema(BookmarkOpSchema)
export type BookmarkBatch = OpBatch<BookmarkOp>
export type BookmarksSnapshot = Snapshot<{ bookmarks: Bookmark[] }>

export { NO_BOOKMARKS } from './empty-stores.ts'

/** Returns the bookmarks after the ops, in order. An op for a missing id has no effect. */
export function applyBookmarkOps(bookmarks: readonly Bookmark[], ops: readonly BookmarkOp[]): Bookmark[] {
  return inOrder(ops.reduce(applyBookmarkOp, bookmarks))
}

function applyBookmarkOp(bookmarks: readonly Bookmark[], op: BookmarkOp): readonly Bookmark[] {
  const changed = (change: Partial<Bookmark>, id: string) =>
    bookmarks.map((bookmark) => (bookmark.id === id ? { ...bookmark, ...change } : bookmark))
  switch (op.type) {
    case 'add':
      return bookmarks.some(({ id }) => id === op.bookmark.id) ? bookmarks : [...bookmarks, op.bookmark]
    case 'move':
      return changed({ order: op.order }, op.id)
    case 'remove':
      return bookmarks.filter(({ id }) => id !== op.id)
    case 'rename':
      return changed({ title: op.title }, op.id)
  }
}

/**
 * Bookmarks with the same position are sorted by id, character by character, so that every window and computer shows them in the same
 * order.
 */
export function inOrder(bookmarks: readonly Bookmark[]): Bookmark[] {
  return bookmarks.toSorted((a, b) => a.order - b.order || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0))
}

/** Returns the position for a new bookmark at the end. */
export function orderAfter(bookmarks: readonly Bookmark[]): number {
  return bookmarks.reduce((next, { order }) => Math.max(next, order + 1), 0)
}
