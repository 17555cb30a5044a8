/*
 * Shows whether a page is bookmarked and switches that. The state is derived from the shared
 * bookmark list on each render, so the star changes when the list does and not at the click.
 * Changes go through the store as operations, and a toast tells how they ended.
 */
import { useAtomValue, useSetAtom } from 'jotai'
import { Star } from 'lucide-react'
import { orderAfter } from '../../../../../shared/bookmarks.ts'
import { applyBookmarkOpsAtom, bookmarksAtom } from '../../../../bookmarks/store.ts'
import { Button } from '../../../ui/button.tsx'
import { toast } from '../../../ui/toast/index.ts'
import { ToolbarTooltip } from '../../../ui/toolbar-tooltip.tsx'

/** Keeps the page among the bookmarks, or takes it out of them. */
export function BookmarkButton({ title, url }: { title: string; url: string }) {
  const bookmarks = useAtomValue(bookmarksAtom)
  const apply = useSetAtom(applyBookmarkOpsAtom)
  // Compares whole address strings, so two spellings of one address count as different pages.
  // Several bookmarks can match, and removing takes out all of them in one call.
  const same = bookmarks.filter((bookmark) => bookmark.url === url)
  const isKept = same.length > 0

  async function toggle() {
    try {
      if (isKept) {
        await apply(same.map(({ id }) => ({ type: 'remove', id })))
        void toast('Removed from Bookmarks')
      } else {
        // The await comes before the toast, so success is told only after the store has accepted
        // the change; a rejection goes to the catch instead.
        await apply([{ type: 'add', bookmark: { id: crypto.randomUUID(), order: orderAfter(bookmarks), title, url } }])
        void toast('Added to Bookmarks', title ? { description: title } : {})
      }
    } catch (cause) {
      void toast.error('Couldn’t change your bookmarks', { cause })
    }
  }
  return (
    <ToolbarTooltip label={isKept ? 'Remove from Bookmarks' : 'Add to Bookmarks'}>
      <Button aria-pressed={isKept} className="bg-transparent!" onClick={() => void toggle()} size="icon-sm" type="button" variant="ghost">
        <Star absoluteStrokeWidth className={isKept ? 'fill-current/22 text-brand-ink' : undefined} size={16} strokeWidth={1.5} />
      </Button>
    </ToolbarTooltip>
  )
}
