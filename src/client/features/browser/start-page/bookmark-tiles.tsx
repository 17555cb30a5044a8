import { PencilLine, StarOff } from 'lucide-react'
import { type DragEvent, useEffect, useRef, useState } from 'react'
import { useSetAtom } from 'jotai'
import type { Bookmark, BookmarkOp } from '../../../../shared/bookmarks.ts'
import { noteTypedPage } from '../../../common/pages/use-browser-history.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { ContextMenuItem } from '../../../kit/ui/context-menu.tsx'
import { SiteTile } from './site-tile.tsx'
import { applyBookmarkOpsAtom } from '../../../common/links/bookmarks/store.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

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

/** The changes that the start page makes to bookmarks. */
function useBookmarkChanges() {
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
    move: (bookmarks: readonly Bookmark[], id: string, index: number) => void apply(movesTo(bookmarks, id, index)),
    rename: (id: string, title: string) => void apply([{ type: 'rename', id, title }]),
    remove: (bookmark: Bookmark) =>
      void apply([{ type: 'remove', id: bookmark.id }], () => {
        const undo = { label: 'Undo', onClick: () => void apply([{ type: 'add', bookmark }]) }
        void toast('Removed from Bookmarks', { description: bookmark.title || hostOf(bookmark.url), action: undo })
      }),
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
