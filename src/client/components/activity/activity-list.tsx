/*
 * Draws activity entries as a scrolling list in which every line, day head or row, has the same
 * height, so a line's index alone gives its position. Entries become lines, the virtual window
 * picks the range to draw, and memoized rows report clicks back through one callback. The index
 * also travels through the DOM as `data-place`, which the key handler, the focus helper and the
 * right-click menu all read. Keyboard position is kept as an entry's id and turned into an index
 * again whenever the lines change.
 */
import { Ellipsis } from 'lucide-react'
import { memo, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { cn } from '../../lib/cn.ts'
import { CLOCK_TIME } from '../../lib/format-time.ts'
import { osConventions } from '../../../shared/os-conventions.ts'
import { scrollIndexIntoView, useVirtualWindow } from '../file-system/model/virtual-window.ts'
import { Button } from '../ui/button.tsx'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../ui/context-menu.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../ui/dropdown-menu.tsx'
import { contextMenuComponents, dropdownMenuComponents } from '../ui/menu-components.ts'
import { useNow } from '../window/use-now.ts'
import { entryFrom, linesOf } from './lines.ts'
import { EntryIcon, TurnContext } from './marks.tsx'
import { RowMenu, type RowMenuItem } from './menus.tsx'
import { actionText } from './row-words.ts'
import type { Entry } from './timeline.ts'
import { dayLabel } from './times.ts'
import { turnParts, type ModelName } from './turn-row.ts'

/** Of heads and rows alike: the place of each is known without measuring any. */
const LINE_PX = 44

type ActivityListProps = {
  entries: readonly Entry[]
  /** Stands over the first day. */
  head: ReactNode
  /** Stands below the last row. */
  foot: ReactNode
  /**
   * Goes straight to the memoized rows, as `modelName` does, so a new function on each render
   * would draw every visible row anew.
   */
  menuOf: (entry: Entry) => readonly RowMenuItem[]
  modelName: ModelName
  /** Told whenever the end of the list is near what is on screen. */
  onEnd: () => void
  onOpen: (entry: Entry) => void
  /** The row whose details stand beside the list. */
  open: Entry | undefined
}

/** What happened, the newest first under its days. Only the rows near those on screen exist, and the one that the keyboard is on. */
export function ActivityList({ entries, foot, head, menuOf, modelName, onEnd, onOpen, open }: ActivityListProps) {
  const lines = useMemo(() => linesOf(entries), [entries])
  const now = useNow().getTime()
  const scroller = useRef<HTMLDivElement>(null)
  const rows = useRef<HTMLDivElement>(null)
  const drawn = useVirtualWindow({ count: lines.length, itemStride: LINE_PX, viewportRef: scroller })
  const isAtEnd = drawn.end >= lines.length
  // Runs when the end comes into range or when `onEnd` itself changes, not on each scroll. With 50
  // lines, it takes a drawn end of 50.
  useEffect(() => {
    if (isAtEnd) onEnd()
  }, [isAtEnd, onEnd])

  // The row that Tab reaches, and the arrow keys go on from.
  const [reachedId, setReachedId] = useState<string>()
  // Gives -1 for an id that is unset or no longer listed; `reached` then falls back to the first
  // entry, or to -1 in a list without entries.
  const placeOf = (id: string | undefined) => (id === undefined ? -1 : lines.findIndex((line) => line.id === id && line.kind !== 'day'))
  // Scrolling renders this component again and again; the memo spares it a search through all
  // lines each time.
  const last = useMemo(() => placeOf(reachedId), [lines, reachedId]) // oxlint-disable-line react/exhaustive-deps -- it reads these alone
  const reached = last >= 0 ? last : (entryFrom(lines, 0, 1) ?? -1)
  // Raised by `reach` and lowered by the layout effect. Focus has to wait for the render that
  // gives the new row its tab stop, and renders from other causes must not pull focus into the
  // list.
  const mayFocus = useRef(false)
  useLayoutEffect(() => {
    if (!mayFocus.current) return
    mayFocus.current = false
    focusRow(rows.current)
  })
  // Moves the keyboard to a line. An undefined place, which `entryFrom` gives past either end, or
  // a day head leaves everything as it was.
  const reach = (place: number | undefined) => {
    const line = place === undefined ? undefined : lines[place]
    if (place === undefined || !line || line.kind === 'day') return
    setReachedId(line.id)
    mayFocus.current = true
    // The rows start below `head`, so its height has to be added to a line's offset. The scroller
    // is positioned, which makes `offsetTop` count from it.
    const leadingPx = rows.current?.offsetTop ?? 0
    scrollIndexIntoView({ index: place, itemSize: LINE_PX, itemStride: LINE_PX, leadingPx, viewport: scroller.current })
    // While details stand beside the list, they follow the arrow keys; otherwise moving opens
    // nothing.
    if (open) onOpen(line)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const isList = event.target === event.currentTarget
    // Keys count only from the list itself or from a row's main button. Those pressed in the More
    // button or its menu bubble up here too, but their targets carry no `data-place`.
    if (!isList && !(event.target instanceof HTMLElement && event.target.dataset.place !== undefined)) return
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    // From the list itself, an arrow key first lands on the reached row without stepping past it.
    // Once that row has focus, Down from place 4 looks from 5 on, and skips a day head there to
    // land on 6.
    if (isList && event.key.startsWith('Arrow')) reach(reached)
    else if (event.key === 'ArrowDown') reach(entryFrom(lines, reached + 1, 1))
    else if (event.key === 'ArrowUp') reach(entryFrom(lines, reached - 1, -1))
    else if (event.key === 'Home') reach(entryFrom(lines, 0, 1))
    else if (event.key === 'End') reach(entryFrom(lines, lines.length - 1, -1))
    else return
    // Reached only for the keys handled above, to stop the browser from scrolling as well. It also
    // holds at the ends of the list, where there is no further row to go to.
    event.preventDefault()
  }

  // Stays the same function while `onOpen` does, which the memoized rows rely on. A click also
  // moves the tab stop to the clicked row.
  const openRow = useCallback(
    (entry: Entry) => {
      setReachedId(entry.id)
      onOpen(entry)
    },
    [onOpen],
  )

  const menu = useRowsMenu((place) => lines[place])
  // The end is exclusive: a window from 10 to 13 draws places 10, 11 and 12.
  const shown = Array.from({ length: drawn.end - drawn.start }, (_, index) => drawn.start + index)
  // The reached row is drawn even when scrolled out of range. Removing it would drop the keyboard
  // focus it may hold and leave the list without a tab stop.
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
              // Lines are placed absolutely, so those not drawn leave their space empty: place 3
              // sits 132 px down.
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
              // The position and size are spelled out because the DOM holds just a part of the
              // list. Both count lines, day heads included, so the row right under the first head
              // has position 2.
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
                    isOpen={line === open}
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

/** Gives the keyboard to the row that it is on in a list. */
export const focusRow = (list: HTMLElement | null) =>
  list?.querySelector<HTMLElement>('[data-place][tabindex="0"]')?.focus({ preventScroll: true })

type EntryRowProps = Pick<ActivityListProps, 'menuOf' | 'modelName'> & {
  entry: Entry
  isOpen: boolean
  isReached: boolean
  onOpen: (entry: Entry) => void
  place: number
}

/** Those that stay on screen are not drawn anew as the list scrolls. */
const EntryRow = memo(function EntryRow({ entry, isOpen, isReached, menuOf, modelName, onOpen, place }: EntryRowProps) {
  // Never goes back to false: the More button and its menu are first built when the pointer enters
  // the row, then stay while the row is mounted.
  const [wasPointedAt, setPointedAt] = useState(false)
  const { context, title } = rowOf(entry, modelName)
  // Only the reached row can be tabbed to, so Tab passes through the list in one stop. `focusRow`
  // finds the row by this same value.
  const tabIndex = isReached ? 0 : -1
  return (
    <div
      className={cn('group flex size-full items-center rounded-md', isOpen ? 'bg-brand-soft' : 'hover:bg-accent')}
      onPointerEnter={() => setPointedAt(true)}
    >
      <button
        aria-expanded={isOpen}
        className="flex h-full min-w-0 flex-1 items-center gap-3 rounded-md pl-2 text-left -outline-offset-3"
        data-place={place}
        onClick={() => onOpen(entry)}
        tabIndex={tabIndex}
        type="button"
      >
        <span className="grid w-5 shrink-0 place-items-center text-muted-foreground">
          <EntryIcon entry={entry} />
        </span>
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium" dir="auto">
            {title}
          </span>
          <span className={cn('block truncate text-xs tabular-nums', isOpen ? 'text-soft-foreground' : 'text-muted-foreground')}>
            {context}
          </span>
        </span>
      </button>
      <span className="relative flex h-full w-18 shrink-0 items-center justify-end pr-2">
        <time
          className={cn(
            'text-xs tabular-nums group-focus-within:invisible group-hover:invisible group-has-data-[state=open]:invisible',
            isOpen ? 'text-soft-foreground' : 'text-muted-foreground',
          )}
        >
          {CLOCK_TIME.format(entry.at)}
        </time>
        {(isReached || wasPointedAt) && <MoreButton entry={entry} menuOf={menuOf} tabIndex={tabIndex} title={title} />}
      </span>
    </div>
  )
})

type MoreButtonProps = Pick<EntryRowProps, 'entry' | 'menuOf'> & { tabIndex: number; title: string }

/**
 * Hidden by opacity alone, so that it can still take focus, and kept visible while its menu is
 * open, even if the pointer has left the row.
 */
const MoreButton = ({ entry, menuOf, tabIndex, title }: MoreButtonProps) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <Button
        aria-label={`More for ${title}`}
        className="absolute right-1 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 data-[state=open]:opacity-100"
        size="icon"
        tabIndex={tabIndex}
        type="button"
        variant="ghost"
      >
        <Ellipsis size={16} />
      </Button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end">
      <RowMenu {...dropdownMenuComponents} items={menuOf(entry)} />
    </DropdownMenuContent>
  </DropdownMenu>
)

/**
 * An action's words depend on the operating system's conventions, a turn's on the model names. The
 * title also serves in the More button's label.
 */
function rowOf(entry: Entry, modelName: ModelName): { context: ReactNode; title: string } {
  if (entry.kind === 'action') return actionText(entry.action, osConventions())
  const parts = turnParts(entry.turn, modelName)
  return { context: <TurnContext parts={parts} />, title: parts.title }
}

/** One menu serves the right clicks on all rows. */
function useRowsMenu(lineAt: (place: number) => { kind: string } | undefined) {
  const [isOpen, setOpen] = useState(false)
  const [entry, setEntry] = useState<Entry>()
  const isOverRow = useRef(false)
  return {
    entry,
    isOpen,
    // Runs in the capture phase, before the menu's own trigger handles the event, so `isOverRow`
    // is already right when `onOpenChange` asks.
    onContextMenu: ({ target }: { target: EventTarget }) => {
      // Goes up to the list item and down again to its main button, so a click on the time or the
      // More button finds the row too. A day head is no list item and gives nothing.
      const row = target instanceof Element ? target.closest('[role=listitem]')?.querySelector<HTMLElement>('[data-place]') : undefined
      const line = row ? (lineAt(Number(row.dataset.place)) as Entry) : undefined
      isOverRow.current = line !== undefined
      // The last entry is kept when a click misses the rows, so a menu that is closing keeps its
      // items.
      if (line) setEntry(line)
    },
    // A request to open counts only over a row; a request to close always passes.
    onOpenChange: (open: boolean) => setOpen(open && isOverRow.current),
  }
}
