import { useSetAtom } from 'jotai'
import { orderAfter, type Bookmark, type BookmarkOp } from '../../../shared/bookmarks.ts'
import { applyBookmarkOpsAtom } from '../../common/links/bookmarks/store.ts'
import { toast } from '../../kit/ui/toast/index.ts'

/** What the person can do with bookmarks. Removed ones can be brought back, with their names and places. */
export function useBookmarkChanges() {
  const applyOps = useSetAtom(applyBookmarkOpsAtom)
  async function apply(ops: readonly BookmarkOp[], andThen?: () => void) {
    if (!ops.length) return
    try {
      await applyOps(ops)
      andThen?.()
    } catch (cause) {
      void toast.error('Couldn’t change your bookmarks', { cause })
    }
  }
  return {
    add: (bookmarks: readonly Bookmark[], { title, url }: Pick<Bookmark, 'title' | 'url'>) =>
      void apply(
        [{ type: 'add', bookmark: { id: crypto.randomUUID(), order: orderAfter(bookmarks), title, url } }],
        () => void toast('Added to Bookmarks', title ? { description: title } : {}),
      ),
    move: (bookmarks: readonly Bookmark[], id: string, index: number) => void apply(movesTo(bookmarks, id, index)),
    rename: (id: string, title: string) => void apply([{ type: 'rename', id, title }]),
    /** All of them lead to the same page. */
    remove: (removed: readonly Bookmark[]) =>
      void apply(
        removed.map(({ id }) => ({ type: 'remove', id })),
        () => {
          const undo = { label: 'Undo', onClick: () => void apply(removed.map((bookmark) => ({ type: 'add', bookmark }))) }
          void toast('Removed from Bookmarks', { description: removed[0].title || hostOf(removed[0].url), action: undo })
        },
      ),
  }
}

const hostOf = (url: string) => URL.parse(url)?.host || url

/** The operations that move a bookmark to another position. */
function movesTo(bookmarks: readonly Bookmark[], id: string, index: number): BookmarkOp[] {
  const moved = bookmarks.find((bookmark) => bookmark.id === id)
  if (!moved || bookmarks.indexOf(moved) === index) return []
  const others = bookmarks.filter((bookmark) => bookmark !== moved)
  const before = others[index - 1]?.order ?? others[0].order - 2
  const after = others[index]?.order ?? before + 2
  const order = (before + after) / 2
  if (before < order && order < after) return [{ type: 'move', id, order }]
  // There is no number left between the neighbours' positions, so number all bookmarks again.
  return others.toSpliced(index, 0, moved).map((bookmark, at) => ({ type: 'move', id: bookmark.id, order: at }))
}
