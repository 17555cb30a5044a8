/*
 * Draws the activity as a virtual list that the keyboard can walk through. `activityLines` turns
 * the entries into day heads and rows of one height, so an index alone gives a line's position.
 * `useReached` remembers the current row by its id and finds a substitute when that row
 * disappears. A key press changes it through `reach`, and a layout effect moves the focus once the
 * row is rendered. The rows share one context menu, which finds its entry through the `data-place`
 * of the row under the pointer.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { scrollIndexIntoView, useVirtualWindow } from '../../../common/files/listing/virtual-window.ts'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../../../kit/ui/context-menu.tsx'
import { contextMenuComponents } from '../../../kit/ui/menu-components.ts'
import { useNow } from '../../../kit/hooks/use-now.ts'
import { EntryRow, focusActivityRow } from './entry-row.tsx'
import { activityLines, standsFor, type Line } from './lines.ts'
import { RowMenu, type RowMenuItem } from './menus.tsx'
import type { Entry, ListedEntry } from '../timeline/timeline.ts'
import { dayLabel } from '../timeline/times.ts'
import type { ModelName } from '../timeline/turn-row.ts'

/** The height of every line, day heads included, so that positions can be computed without measuring. */
const LINE_PX = 44

type ActivityListProps = {
  entries: readonly Entry[]
  /** Shown above the first day. */
  head: ReactNode
  /** Shown below the last row. */
  foot: ReactNode
  menuOf: (entry: ListedEntry) => readonly RowMenuItem[]
  modelName: ModelName
  /** Called whenever the end of the list comes close to the visible part. */
  onEnd: () => void
  onOpen: (entry: ListedEntry) => void
  /** The row whose details are shown beside the list. */
  open: Entry | undefined
}

/**
 * What happened, newest first and grouped by day. Only the rows near the visible part are rendered, plus the one with the keyboard focus.
 */
export function ActivityList({ entries, foot, head, menuOf, modelName, onEnd, onOpen, open }: ActivityListProps) {
  const lines = useMemo(() => activityLines(entries, modelName), [entries, modelName])
  const now = useNow().getTime()
  const scroller = useRef<HTMLDivElement>(null)
  const rows = useRef<HTMLDivElement>(null)
  // `drawn.start` is the first index to render and `drawn.end` the one after the last.
  const drawn = useVirtualWindow({ count: lines.length, itemStride: LINE_PX, viewportRef: scroller })
  const isAtEnd = drawn.end >= lines.length
  // Runs when `isAtEnd` turns true, not on each scroll. While it stays true, only a new `onEnd`
  // function makes it run again, so the identity of that function matters.
  useEffect(() => {
    if (isAtEnd) onEnd()
  }, [isAtEnd, onEnd])

  const { reached, setReached } = useReached(lines)
  // Set only by `reach`. Without it, the effect below would pull the focus into the list after
  // each render.
  const mayFocus = useRef(false)
  // Has no dependency list, because the row to focus may not exist until the render that `reach`
  // causes. The flag is cleared first, so one key press moves the focus once.
  useLayoutEffect(() => {
    if (!mayFocus.current) return
    mayFocus.current = false
    focusActivityRow(rows.current)
  })
  const reach = (place: number | undefined) => {
    const line = place === undefined ? undefined : lines[place]
    if (place === undefined || !line || line.kind === 'day') return
    // A new object even for the same id, so that React renders again and the focus effect runs.
    setReached({ id: line.id })
    mayFocus.current = true
    // The rows start below `head`, so its height has to be added to the row's offset. The scroller
    // is `relative`, which makes `offsetTop` count from it.
    const leadingPx = rows.current?.offsetTop ?? 0
    scrollIndexIntoView({ index: place, itemSize: LINE_PX, itemStride: LINE_PX, leadingPx, viewport: scroller.current })
    // Details that are already open follow the keyboard; otherwise only the focus moves.
    if (open) onOpen(line)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const isList = event.target === event.currentTarget
    // Handles keys on the list itself or on an element with `data-place`, which is a row's main
    // button. Keys pressed in a row's menu button, or in controls of `head` and `foot`, are left
    // alone.
    if (!isList && !(event.target instanceof HTMLElement && event.target.dataset.place !== undefined)) return
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    // With the focus on the list itself, the first arrow key goes to the current row rather than
    // past it.
    if (isList && event.key.startsWith('Arrow')) reach(reached)
    else if (event.key === 'ArrowDown') reach(entryFrom(lines, reached + 1, 1))
    else if (event.key === 'ArrowUp') reach(entryFrom(lines, reached - 1, -1))
    else if (event.key === 'Home') reach(entryFrom(lines, 0, 1))
    else if (event.key === 'End') reach(entryFrom(lines, lines.length - 1, -1))
    else return
    // Keeps the browser from scrolling as well. Keys that aren't handled have returned before
    // this.
    event.preventDefault()
  }

  // Stays the same function while `onOpen` does; a new one for each render would defeat the memo
  // of `EntryRow`.
  const openRow = useCallback(
    (entry: ListedEntry) => {
      setReached({ id: entry.id })
      onOpen(entry)
    },
    [onOpen, setReached],
  )

  const menu = useRowsMenu((place) => lines[place])
  const shown = Array.from({ length: drawn.end - drawn.start }, (_, index) => drawn.start + index)
  // Keeps the current row in the document while it is scrolled out of view, since removing it
  // would lose the focus. With 10 to 13 drawn and row 2 reached, `shown` is 10, 11, 12, 2; the
  // transform still puts row 2 at 88 px.
  if (reached >= 0 && (reached < drawn.start || reached >= drawn.end)) shown.push(reached)
  return (
    <ContextMenu onOpenChange={menu.onOpenChange} open={menu.isOpen}>
      <ContextMenuTrigger asChild>
        <div
          className="relative min-w-0 flex-1 overflow-y-auto overscroll-contain px-4 pt-3 pb-6 outline-none"
          data-keyboard-home
          onContextMenuCapture={menu.onContextMenu}
          onKeyDown={onKeyDown}
          ref={scroller}
          tabIndex={-1}
        >
          {head}
          <div aria-label="Activity" className="relative" ref={rows} role="list" style={{ height: lines.length * LINE_PX }}>
            {shown.map((place) => {
              const line = lines[place]
              const style = { height: LINE_PX, transform: `translateY(${place * LINE_PX}px)` }
              if (line.kind === 'day')
                return (
                  <h2
                    className="absolute inset-x-0 top-0 flex items-end px-2 pb-1.5 text-xs font-medium text-muted-foreground"
                    key={line.id}
                    style={style}
                  >
                    {dayLabel(line.at, now)}
                  </h2>
                )
              // The document holds just part of the list, so the position and the size have to be
              // stated for screen readers.
              return (
                <div
                  aria-posinset={place + 1}
                  aria-setsize={lines.length}
                  className="absolute inset-x-0 top-0"
                  key={line.id}
                  role="listitem"
                  style={style}
                >
                  <EntryRow
                    entry={line}
                    isOpen={open !== undefined && standsFor(line, open)}
                    isReached={place === reached}
                    menuOf={menuOf}
                    modelName={modelName}
                    onOpen={openRow}
                    place={place}
                  />
                </div>
              )
            })}
          </div>
          {foot}
        </div>
      </ContextMenuTrigger>
      <ContextMenuContent>{menu.entry && <RowMenu {...contextMenuComponents} items={menuOf(menu.entry)} />}</ContextMenuContent>
    </ContextMenu>
  )
}

/** The index of the row that Tab reaches and that the arrow keys start from. If that row is gone, a neighbour takes its place. */
function useReached(lines: readonly Line[]) {
  // `beside` is the id of a neighbour, noted while the row still exists, because a row that is
  // gone no longer tells where it was.
  const [kept, setReached] = useState<{ id: string; beside?: string }>()
  const place = useMemo(() => placeIn(lines, kept?.id), [lines, kept?.id])
  // Sets state while rendering, which React allows for a component's own state: it renders again
  // before the children do. This settles because `beside` is written only when it differs.
  if (kept && place >= 0) {
    // Prefers the next row, then the previous one, then the row itself if it is alone. With rows A
    // and B and A kept, this is B, and B takes over once A is gone. If the neighbour has gone too,
    // the choice falls back to the first row.
    const beside = lines[entryFrom(lines, place + 1, 1) ?? entryFrom(lines, place - 1, -1) ?? place].id
    if (beside !== kept.beside) setReached({ id: kept.id, beside })
  } else if (kept) setReached(kept.beside !== undefined && placeIn(lines, kept.beside) >= 0 ? { id: kept.beside } : undefined)
  // The index is -1 when there are no rows at all.
  return { reached: place >= 0 ? place : (entryFrom(lines, 0, 1) ?? -1), setReached }
}

const placeIn = (lines: readonly Line[], id: string | undefined) =>
  id === undefined ? -1 : lines.findIndex((line) => line.id === id && line.kind !== 'day')

/** One context menu serves all rows. */
function useRowsMenu(lineAt: (place: number) => { kind: string } | undefined) {
  const [isOpen, setOpen] = useState(false)
  const [entry, setEntry] = useState<ListedEntry>()
  // A ref rather than state, because `onOpenChange` reads it during the same event, before a
  // render could deliver a new state. The capture handler runs first and sets it.
  const isOverRow = useRef(false)
  return {
    entry,
    isOpen,
    onContextMenu: ({ target }: { target: EventTarget }) => {
      // The pointer may be beside the row's button, so this goes up to the list item and from
      // there down to the element that holds the index.
      const row = target instanceof Element ? target.closest('[role=listitem]')?.querySelector<HTMLElement>('[data-place]') : undefined
      const line = row ? (lineAt(Number(row.dataset.place)) as ListedEntry) : undefined
      isOverRow.current = line !== undefined
      if (line) setEntry(line)
    },
    // Refuses to open over a day head or an empty area, but lets closing through.
    onOpenChange: (open: boolean) => setOpen(open && isOverRow.current),
  }
}

/** The nearest entry at or after an index in the given direction, if there is one. */
function entryFrom(lines: readonly Line[], from: number, step: 1 | -1): number | undefined {
  // From index 2 in day, A, day, B, a step of 1 finds 3 and a step of -1 finds 1. A start outside
  // the lines finds nothing, so ArrowDown on the last row leaves the focus where it is.
  for (let place = from; place >= 0 && place < lines.length; place += step) if (lines[place].kind !== 'day') return place
  return undefined
}
