import { PencilLine, StarOff } from 'lucide-react'
import { type DragEvent, useEffect, useRef, useState } from 'react'
import type { Bookmark } from '../../../../shared/bookmarks.ts'
import { noteTypedPage } from '../../../common/pages/use-browser-history.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { ContextMenuItem } from '../../../kit/ui/context-menu.tsx'
import { SiteTile } from './site-tile.tsx'
import { useBookmarkChanges } from '../use-bookmark-changes.ts'

const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

/** The person's bookmarks. Dragging changes their order. */
export function BookmarkTiles({ bookmarks, onOpen }: { bookmarks: readonly Bookmark[]; onOpen: (url: string) => void }) {
  const { move, remove, rename } = useBookmarkChanges()
  const [renamed, setRenamed] = useState<string>()
  const [drag, setDrag] = useState<{ id: string; over?: number }>()
  const from = drag ? bookmarks.findIndex(({ id }) => id === drag.id) : -1

  const open = (url: string) => {
    noteTypedPage(url)
    onOpen(url)
  }
  const dropAt = (index: number) => ({
    onDragOver(event: DragEvent) {
      if (!drag) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'move'
      if (drag.over !== index) setDrag({ ...drag, over: index })
    },
    onDrop(event: DragEvent) {
      if (!drag) return
      event.preventDefault()
      setDrag(undefined)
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
                <ContextMenuItem onSelect={() => remove([bookmark])} variant="destructive">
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
                    if (title !== bookmark.title) rename(bookmark.id, title)
                  }}
                />
              )
            }
            onDragStart={(event) => {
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

type BookmarkNameFieldProps = { name: string; onCancel: () => void; onCommit: (name: string) => void }

function BookmarkNameField({ name, onCancel, onCommit }: BookmarkNameFieldProps) {
  const [value, setValue] = useState(name)
  const field = useRef<HTMLInputElement>(null)
  /** Removing the field blurs it, which would commit the name a second time. */
  const isDone = useRef(false)
  const finish = (end: () => void) => {
    if (isDone.current) return
    isDone.current = true
    end()
  }
  useEffect(() => field.current?.select(), [])
  return (
    <input
      aria-label="Bookmark name"
      // The person has just chosen to rename it.
      autoFocus
      className="h-6 w-full min-w-0 rounded-sm bg-field px-1 text-center text-xs inset-ring inset-ring-input outline-none"
      onBlur={() => finish(() => onCommit(value))}
      onChange={({ target }) => setValue(target.value)}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
        event.preventDefault()
        event.stopPropagation()
        finish(() => (event.key === 'Enter' ? onCommit(value) : onCancel()))
      }}
      ref={field}
      spellCheck={false}
      value={value}
    />
  )
}
