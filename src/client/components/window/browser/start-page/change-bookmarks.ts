/*
 * Turns a move, rename or removal into bookmark operations and sends them through one `apply`,
 * which reports failures as a toast, so callers have nothing to await or catch. Order is kept as a
 * number on each bookmark, and a move normally rewrites only the moved one.
 */
import { useSetAtom } from 'jotai'
import type { Bookmark, BookmarkOp } from '../../../../../shared/bookmarks.ts'
import { applyBookmarkOpsAtom } from '../../../../bookmarks/store.ts'
import { toast } from '../../../ui/toast/index.ts'

/** What the start page changes about the bookmarks. */
export function useBookmarkChanges() {
  const applyOps = useSetAtom(applyBookmarkOpsAtom)
  async function apply(ops: readonly BookmarkOp[], andThen?: () => void) {
    if (!ops.length) return
    try {
      await applyOps(ops)
      // Runs only after the operations went through, so a failed removal offers no undo.
      andThen?.()
    } catch (cause) {
      void toast.error('Couldn’t change your bookmarks', { cause })
    }
  }
  return {
    move: (bookmarks: readonly Bookmark[], id: string, index: number) => void apply(movesTo(bookmarks, id, index)),
    rename: (id: string, title: string) => void apply([{ type: 'rename', id, title }]),
    remove: (bookmark: Bookmark) =>
      void apply([{ type: 'remove', id: bookmark.id }], () => {
        // The whole bookmark is kept in this closure, so undo adds it with the fields it had.
        const undo = { label: 'Undo', onClick: () => void apply([{ type: 'add', bookmark }]) }
        void toast('Removed from Bookmarks', { description: bookmark.title || hostOf(bookmark.url), action: undo })
      }),
  }
}

const hostOf = (url: string) => URL.parse(url)?.host || url

/** What puts a bookmark at a place among the others. */
export function movesTo(bookmarks: readonly Bookmark[], id: string, index: number): BookmarkOp[] {
  const moved = bookmarks.find((bookmark) => bookmark.id === id)
  if (!moved || bookmarks.indexOf(moved) === index) return []
  const others = bookmarks.filter((bookmark) => bookmark !== moved)
  // `index` is the place in the finished list, so neighbours are looked up with the moved one
  // taken out. With orders 0, 1, 2, moving the first to index 2 gives before 2, after 4 and order
  // 3; moving the last to index 0 gives -2, 0 and -1.
  const before = others[index - 1]?.order ?? others[0].order - 2
  const after = others[index]?.order ?? before + 2
  const order = (before + after) / 2
  // Fails when the neighbours' orders are equal or so close that their midpoint rounds onto one of
  // them; then all bookmarks are renumbered from 0.
  if (before < order && order < after) return [{ type: 'move', id, order }]
  // Between these two is no room left.
  return others.toSpliced(index, 0, moved).map((bookmark, at) => ({ type: 'move', id: bookmark.id, order: at }))
}
