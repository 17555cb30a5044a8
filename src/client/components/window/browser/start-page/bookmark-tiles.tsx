/*
 * Draws the bookmarks as a grid of tiles that can be opened, renamed, removed and dragged into
 * another order. Two pieces of local state drive it: the id of the tile being renamed, and the
 * drag in progress with the tile it is over. The list itself is never changed here: drops, renames
 * and removals go out through `useBookmarkChanges`, and the new order shows once `bookmarks` comes
 * in changed.
 */
import { PencilLine, StarOff } from 'lucide-react'
import { useState, type DragEvent } from 'react'
import type { Bookmark } from '../../../../../shared/bookmarks.ts'
import { noteTypedPage } from '../../../../hooks/use-browser-history.ts'
import { cn } from '../../../../lib/cn.ts'
import { ContextMenuItem } from '../../../ui/context-menu.tsx'
import { BookmarkNameField } from './bookmark-name-field.tsx'
import { useBookmarkChanges } from './change-bookmarks.ts'
import { SiteTile } from './site-tile.tsx'

const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

/** The person's bookmarks, in the order that they drag them into. */
export function BookmarkTiles({ bookmarks, onOpen }: { bookmarks: readonly Bookmark[]; onOpen: (url: string) => void }) {
  const { move, remove, rename } = useBookmarkChanges()
  // Holds one id, so starting a second rename takes the field away from the first tile.
  const [renamed, setRenamed] = useState<string>()
  // Set only by a drag that began on one of these tiles; `over` is missing until the pointer
  // reaches a tile.
  const [drag, setDrag] = useState<{ id: string; over?: number }>()
  // The bar stands on the side where the tile will land. Dragging tile 3 over tile 1 marks the
  // left edge of tile 1; dragging tile 0 over tile 2 marks the right edge, since the tiles between
  // move up by one.
  const from = drag ? bookmarks.findIndex(({ id }) => id === drag.id) : -1

  const open = (url: string) => {
    noteTypedPage(url)
    onOpen(url)
  }
  const dropAt = (index: number) => ({
    onDragOver(event: DragEvent) {
      if (!drag) return
      // Browsers refuse a drop unless dragover is cancelled. Drags from elsewhere leave `drag`
      // unset and keep their default handling.
      event.preventDefault()
      event.dataTransfer.dropEffect = 'move'
      // Dragover fires again and again over the same tile, so state is set only when the tile
      // changes.
      if (drag.over !== index) setDrag({ ...drag, over: index })
    },
    onDrop(event: DragEvent) {
      if (!drag) return
      event.preventDefault()
      setDrag(undefined)
      // `drag` is still this render's value here, although its state was cleared just before.
      move(bookmarks, drag.id, index)
    },
  })
  return (
    <ul aria-label="Bookmarks" className="grid grid-cols-[repeat(auto-fill,minmax(5.5rem,1fr))] gap-1" onDragEnd={() => setDrag(undefined)}>
      {bookmarks.map((bookmark, index) => (
        <li
          className={cn(
            'relative min-w-0',
            drag?.id === bookmark.id && 'opacity-50',
            drag?.over === index &&
              index !== from && [
                'before:absolute before:inset-y-2 before:w-0.5 before:rounded-full before:bg-brand',
                index < from ? 'before:-left-0.75' : 'before:-right-0.75',
              ],
          )}
          key={bookmark.id}
          {...dropAt(index)}
        >
          <SiteTile
            entryItems={
              <>
                <ContextMenuItem onSelect={() => setRenamed(bookmark.id)}>
                  <PencilLine {...MARK} />
                  Rename
                </ContextMenuItem>
                <ContextMenuItem onSelect={() => remove(bookmark)} variant="destructive">
                  <StarOff {...MARK} />
                  Remove from Bookmarks
                </ContextMenuItem>
              </>
            }
            nameField={
              renamed === bookmark.id && (
                <BookmarkNameField
                  name={bookmark.title}
                  onCancel={() => setRenamed(undefined)}
                  onCommit={(title) => {
                    setRenamed(undefined)
                    // An unchanged title closes the field without sending anything.
                    if (title !== bookmark.title) rename(bookmark.id, title)
                  }}
                />
              )
            }
            onDragStart={(event) => {
              // Must include move, which the tiles ask for as their drop effect; copy lets other
              // drop targets take the address.
              event.dataTransfer.effectAllowed = 'copyMove'
              event.dataTransfer.setData('text/uri-list', bookmark.url)
              event.dataTransfer.setData('text/plain', bookmark.url)
              setDrag({ id: bookmark.id })
            }}
            onOpen={open}
            title={bookmark.title}
            url={bookmark.url}
          />
        </li>
      ))}
    </ul>
  )
}
