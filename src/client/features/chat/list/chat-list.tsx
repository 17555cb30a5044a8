import { useQuery, useQueryClient } from '@tanstack/react-query'
import { defaultRangeExtractor, observeElementRect, useVirtualizer, type Range } from '@tanstack/react-virtual'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useSetAtom } from 'jotai'
import { AppWindow, SquarePlus } from 'lucide-react'
import { memo, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { chatHref } from '../../../../shared/screen-routes.ts'
import type { TargetGestures } from '../../../common/files/open/gestures.ts'
import { useGesturesFor } from '../../../common/files/open/use-gestures-for.ts'
import { chatListOptions, hasMoreChatsOptions } from '../../../common/chats/chat-list-options.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { useProject } from '../projects/state/projects-query.ts'
import { soughtLineAtom } from '../sought-line.ts'
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuSeparator,
  ContextMenuTrigger,
} from '../../../kit/ui/context-menu.tsx'
import { Delayed } from '../../../kit/ui/delayed.tsx'
import { contextMenuComponents } from '../../../kit/ui/menu-components.ts'
import { useNow } from '../../../kit/hooks/use-now.ts'
import { chatsWith, elsewhereHeading, emptyLineFor, filterChats, type ChatFilters } from './filters.ts'
import { keepKeyboardInList } from '../../../kit/keyboard-focus/keyboard-hold.ts'
import { takeTypingAlong } from '../../../kit/keyboard-focus/use-keyboard-home.ts'
import { groupChatsByDay, isSameOrder, newestFirst, stepFrom, type ListEntry } from './list-entries.ts'
import { ListedChat, ListHeading, type ListHandlers } from './row/chat-row.tsx'
import { ChatMenuItems, listedActionsOf } from './row/row-actions.tsx'
import { RowSkeleton } from './row/row-skeleton.tsx'
import { ROW_HEIGHTS, type RowDensity } from './row-density.tsx'
import { useRelatedChats } from './search/use-related-chats.ts'
import { holdsWords, useSaidChats } from './search/use-said-chats.ts'
import { useIsScrollable } from './use-is-scrollable.ts'

/** How long a held arrow key has to stay on a chat before that chat opens. */
const HELD_OPEN_REST_MS = 200
const HEADING_HEIGHT = 35
const FIRST_HEADING_HEIGHT = 25
const ROW_GAP = 1
const NONE: ChatListRow[] = []

export type ChatListProps = {
  density: RowDensity
  filters: ChatFilters
  /** The chat that the window shows. */
  openChat?: ChatId
  onOpen: (chat: ChatListRow) => void
  /** Opens a chat in a small window. Without it, the rows don't offer that. */
  onPopOut?: (chat: ChatListRow) => void
  /** The chats that are already in a small window. */
  poppedOut?: ReadonlySet<ChatId>
}

/** The person's chats grouped by day, newest first. Only visible rows are rendered, and the focused one. */
export const ChatList = memo(function ChatList({ density, filters, onOpen, onPopOut, openChat, poppedOut }: ChatListProps) {
  const client = useQueryClient()
  const { data: chats } = useQuery(chatListOptions)
  const { data: hasMore } = useQuery(hasMoreChatsOptions)
  const { entries, isLooking, lines } = useListEntries(chats, filters, openChat)
  const seekLine = useSetAtom(soughtLineAtom)
  const openFound = (chat: ChatListRow) => {
    const line = lines.get(chat.id)
    const words = filters.search
    // A chat that is found by its title opens where it was left.
    seekLine(line === undefined || holdsWords(chat.title, words) ? undefined : { chat: chat.id, line, words })
    onOpen(chat)
  }
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const isScrollable = useIsScrollable(scroller, entries.length)
  // The entry that the Tab key reaches, and from which the arrow keys continue.
  const [reachedKey, setReachedKey] = useState<string>()
  const open = useMemo(() => indexOf(entries, (entry) => isRowOf(entry, openChat)), [entries, openChat])
  const last = useMemo(() => indexOf(entries, ({ key }) => key === reachedKey), [entries, reachedKey])
  const reached = last ?? open ?? stepFrom(entries, -1, 1)
  const [renaming, setRenaming] = useState<ChatId>()
  const renamingAt = useMemo(() => indexOf(entries, (entry) => isRowOf(entry, renaming)), [entries, renaming])
  const mayFocus = useRef(false)
  const measured = useMeasured(entries)

  const heightOf = (index: number) => {
    if (entries[index].isHeading) return index === 0 ? FIRST_HEADING_HEIGHT : HEADING_HEIGHT
    return ROW_HEIGHTS[densityOf(entries[index], density)]
  }
  // oxlint-disable-next-line react/incompatible-library -- it is said of the React Compiler, which is off
  const virtualizer = useVirtualizer({
    count: entries.length,
    estimateSize: heightOf,
    gap: ROW_GAP,
    // The function changes when the heights do, which makes the virtual list measure again.
    getItemKey: useCallback((index: number) => `${density}${measured[index].key}`, [density, measured]),
    getScrollElement: () => scroller,
    observeElementRect: observeShownRect,
    overscan: 6,
    paddingEnd: 8,
    // Always render these rows: the focus is in one of them or may return to it, and in one the person may be typing a name.
    rangeExtractor: (range: Range) => withIndexes(defaultRangeExtractor(range), [reached, open, renamingAt]),
  })

  useLayoutEffect(() => {
    if (!mayFocus.current || reached === undefined) return
    mayFocus.current = false
    scroller?.querySelector<HTMLElement>(`[data-entry="${reached}"]`)?.focus({ preventScroll: true })
  })

  /** Scrolls to an entry if it is out of sight, and to the heading above the first one. */
  const bringIntoSight = (index: number) => virtualizer.scrollToIndex(stepFrom(entries, index, -1) === undefined ? 0 : index)
  const followed = useRef<{ chat?: ChatId; index?: number }>({})
  useLayoutEffect(() => {
    // The row of a new chat follows a little later, and a hidden list can't scroll.
    if (openChat !== undefined && (open === undefined || !scroller?.clientHeight)) return
    const { chat, index = -1 } = followed.current
    followed.current = { chat: openChat, index: open }
    const { range } = virtualizer
    const wasInSight = range !== null && index >= range.startIndex && index <= range.endIndex
    // The person may have scrolled away from the open chat, so don't go back to it whenever it moves.
    if (open !== undefined && (chat !== openChat || (index !== open && wasInSight))) bringIntoSight(open)
  })

  const reach = (index: number) => {
    setReachedKey(entries[index].key)
    mayFocus.current = true
    bringIntoSight(index)
  }
  const pending = usePendingOpening()
  const onKeyDown = (event: KeyboardEvent) => {
    const index = entryIndexOf(event.target)
    if (index === undefined || !entries[index] || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    if (event.key === 'Enter') return takeTypingAlong(pending.openNow)
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    event.preventDefault()
    const next = stepFrom(entries, index, event.key === 'ArrowDown' ? 1 : -1)
    const entry = next === undefined ? undefined : entries[next]
    if (next === undefined || !entry || entry.isHeading) return
    keepKeyboardInList()
    pending.clear()
    if (event.repeat) pending.openAfterRest(() => openFound(entry.chat))
    else openFound(entry.chat)
    reach(next)
  }

  const menu = useRowMenu(entries)
  const canPopOut = (id: ChatId) => onPopOut !== undefined && !poppedOut?.has(id)
  const gesturesFor = useGesturesFor()
  const gesturesOf = ({ id }: ChatListRow) => gesturesFor({ kind: 'screen', href: chatHref(id) })
  const clicksOf: ListHandlers['clicksOf'] = (chat) =>
    gesturesOf(chat).opening(() => (chat.id === openChat ? openFound(chat) : takeTypingAlong(() => openFound(chat))))
  const handlers = useRef<ListHandlers>({ clicksOf, onArchived() {}, onRenamed() {} })
  useLayoutEffect(() => {
    handlers.current = {
      clicksOf,
      onPopOut,
      onArchived(chat) {
        const index = entries.findIndex((entry) => isRowOf(entry, chat.id))
        const next = stepFrom(entries, index, 1) ?? stepFrom(entries, index, -1)
        if (next !== undefined) reach(next)
      },
      onRenamed(chat) {
        setRenaming(undefined)
        // Return the focus to the row, unless it has moved elsewhere.
        const index = entries.findIndex((entry) => isRowOf(entry, chat.id))
        if (index >= 0 && document.activeElement instanceof HTMLInputElement) reach(index)
      },
    }
  })

  // Chats that match may still be loading, or be found by what was said in them.
  if (!chats || (!entries.length && (hasMore || isLooking))) return <ListSkeleton density={density} />
  if (!entries.length) return <EmptyLine count={chats.length} filters={filters} />
  return (
    <ContextMenu onOpenChange={menu.onOpenChange} open={menu.isOpen}>
      <ContextMenuTrigger asChild>
        {/* Handles the key presses and right-clicks for all rows. */}
        <div
          aria-label="Chats"
          data-chat-list=""
          className={cn(
            'min-h-0 flex-1 overflow-y-auto overscroll-contain pl-2 [scrollbar-gutter:stable]',
            // The scrollbar's gutter forms the padding on this side. It is 2 px too wide, and on a Mac there is none.
            '-mr-0.5 in-data-[os=mac]:mr-0 in-data-[os=mac]:pr-2',
            isScrollable && 'scroll-fade-shell',
          )}
          // When the focus returns to the list, start at the open chat again.
          onBlur={({ currentTarget, relatedTarget }) => !currentTarget.contains(relatedTarget) && setReachedKey(undefined)}
          onContextMenuCapture={menu.onContextMenu}
          onFocus={({ target }) => {
            const index = entryIndexOf(target)
            if (index !== undefined && entries[index]) setReachedKey(entries[index].key)
          }}
          onKeyDown={onKeyDown}
          ref={setScroller}
          role="list"
        >
          <div className="relative" style={{ height: virtualizer.getTotalSize() }}>
            {virtualizer.getVirtualItems().map(({ index, size, start }) => {
              const entry = entries[index]
              return (
                <div
                  aria-posinset={index + 1}
                  aria-setsize={entries.length}
                  className="absolute inset-x-0 top-0"
                  key={entry.key}
                  role="listitem"
                  style={{ height: size, transform: `translateY(${start}px)` }}
                >
                  {entry.isHeading ? (
                    <ListHeading text={entry.text} />
                  ) : (
                    <ListedChat
                      canPopOut={canPopOut(entry.chat.id)}
                      chat={entry.chat}
                      density={densityOf(entry, density)}
                      handlers={handlers}
                      hasMenu={menu.isOpen && menu.chat?.id === entry.chat.id}
                      inProject={filters.project}
                      index={index}
                      isOpen={entry.chat.id === openChat}
                      isReached={index === reached}
                      isRenaming={entry.chat.id === renaming}
                      line={entry.line}
                      search={filters.search}
                    />
                  )}
                </div>
              )
            })}
          </div>
        </div>
      </ContextMenuTrigger>
      <ContextMenuContent>
        {menu.chat && <OpenElsewhere gestures={gesturesOf(menu.chat)} />}
        {menu.chat && (
          <ChatMenuItems
            actions={listedActionsOf({ canPopOut: canPopOut(menu.chat.id), chat: menu.chat, client, handlers })}
            chat={menu.chat}
            client={client}
            menu={contextMenuComponents}
            onRename={() => setRenaming(menu.chat?.id)}
          />
        )}
      </ContextMenuContent>
    </ContextMenu>
  )
})

/** While the list is hidden, it has no height. It keeps its rows then, so that they are there as soon as it is shown again. */
const observeShownRect: typeof observeElementRect = (virtualizer, onRect) =>
  observeElementRect(virtualizer, (rect) => {
    if (rect.height) onRect(rect)
  })

const EmptyLine = ({ count, filters }: { count: number; filters: ChatFilters }) => (
  <p className="px-4.5 py-6 text-sm text-balance wrap-anywhere text-muted-foreground">
    {emptyLineFor(filters, count, useProject(filters.project))}
  </p>
)

/** Menu entries that open a chat without replacing the current one. */
const OpenElsewhere = ({ gestures: { ownWindow, separate } }: { gestures: TargetGestures }) =>
  ownWindow &&
  separate && (
    <>
      {[separate, ownWindow].map(({ id, label, run }) => (
        <ContextMenuItem key={id} onSelect={run}>
          {id === 'openNewWindow' ? <AppWindow /> : <SquarePlus />}
          {label}
        </ContextMenuItem>
      ))}
      <ContextMenuSeparator />
    </>
  )

/** All rows share one context menu. It opens for the clicked row, and not for a heading. */
function useRowMenu(entries: readonly ListEntry[]) {
  const [isOpen, setOpen] = useState(false)
  const [chat, setChat] = useState<ChatListRow>()
  const isOverRow = useRef(false)
  return {
    chat,
    isOpen,
    onContextMenu: ({ target }: { target: EventTarget }) => {
      const row = target instanceof Element ? target.closest('[role=listitem]')?.querySelector('[data-entry]') : undefined
      const entry = entries[entryIndexOf(row ?? null) ?? -1]
      isOverRow.current = entry !== undefined && !entry.isHeading
      if (entry && !entry.isHeading) setChat(entry.chat)
    },
    onOpenChange: (open: boolean) => setOpen(open && isOverRow.current),
  }
}

/**
 * The open chat, if it was unread when it was opened. A list of unread chats keeps it until the person moves on, so that the row under the
 * arrow keys doesn't disappear.
 */
function useReadHere(chats: readonly ChatListRow[], { tags }: ChatFilters, openChat: ChatId | undefined): ChatId | undefined {
  const [looked, setLooked] = useState<{ openChat?: ChatId; tags: ChatFilters['tags']; wasUnread: boolean }>()
  if (looked?.openChat === openChat && looked?.tags === tags) return looked.wasUnread ? openChat : undefined
  const wasUnread = tags.includes('unread') && chats.some(({ id, unread }) => id === openChat && unread)
  setLooked({ openChat, tags, wasUnread })
  return wasUnread ? openChat : undefined
}

function useListEntries(
  chats: readonly ChatListRow[] = NONE,
  filters: ChatFilters,
  openChat: ChatId | undefined,
): { entries: ListEntry[]; isLooking: boolean; lines: ReadonlyMap<ChatId, string> } {
  const now = useNow()
  const readHere = useReadHere(chats, filters, openChat)
  const { isLooking, isReading, lines } = useSaidChats(filters.search)
  const sorted = useMemo(() => newestFirst(chats), [chats])
  const { elsewhere, mentioning, others, shown } = useMemo(() => {
    const found = filterChats(sorted, filters, { readHere, said: lines })
    const isFound = new Set([...found.shown, ...found.mentioning, ...found.elsewhere])
    return {
      ...found,
      others: filters.search.trim() ? sorted.filter((chat) => !isFound.has(chat) && !chat.isBlank && !chat.archived) : NONE,
    }
  }, [filters, lines, readHere, sorted])
  const related = useRelatedChats(filters.search, others)
  const entries = useMemo(() => {
    const section = (key: string, text: string, rows: ListEntry[]): ListEntry[] =>
      rows.length ? [{ isHeading: true, key, text }, ...rows] : []
    const named = new Set(chatsWith(filters.search, sorted))
    // A row with a line of its own may be higher, so it has another key.
    const withLine = (entry: ListEntry): ListEntry =>
      entry.isHeading || named.has(entry.chat) ? entry : { ...entry, key: `${entry.key}:line`, line: lines.get(entry.chat.id) }
    return [
      ...groupChatsByDay(shown, now),
      ...section('mentioning', 'Mentioned in', groupChatsByDay(mentioning, now, 'mentioning:').map(withLine)),
      ...section(
        'related',
        'Related',
        related.map((chat) => ({ isHeading: false, key: `related:${chat.id}`, chat })),
      ),
      ...section('elsewhere', elsewhereHeading(filters), groupChatsByDay(elsewhere, now, 'elsewhere:').map(withLine)),
      ...(isReading ? [{ isHeading: true as const, key: 'reading', text: 'Still looking through older chats…' }] : []),
    ]
  }, [elsewhere, filters, isReading, lines, mentioning, now, related, shown, sorted])
  return { entries, isLooking, lines }
}

/** A line that was found needs a place below the title. */
const densityOf = (entry: ListEntry, density: RowDensity): RowDensity =>
  density === 'one' && !entry.isHeading && entry.line !== undefined ? 'two' : density

/** The entries that the virtual list measured last. This way it measures all of them again only when one was added, removed or moved. */
function useMeasured(entries: readonly ListEntry[]): readonly ListEntry[] {
  const [measured, setMeasured] = useState(entries)
  if (measured === entries || isSameOrder(measured, entries)) return measured
  setMeasured(entries)
  return entries
}

const isRowOf = (entry: ListEntry, id: ChatId | undefined) => !entry.isHeading && entry.chat.id === id

function indexOf(entries: readonly ListEntry[], isWanted: (entry: ListEntry) => boolean): number | undefined {
  const index = entries.findIndex(isWanted)
  return index < 0 ? undefined : index
}

const withIndexes = (range: number[], wanted: readonly (number | undefined)[]) =>
  Array.from(new Set([...range, ...wanted.filter((index) => index !== undefined)])).toSorted((one, other) => one - other)

/** The index of the entry whose row was clicked. Controls inside a row don't count. */
function entryIndexOf(target: EventTarget | null): number | undefined {
  const index = target instanceof HTMLElement ? target.dataset.entry : undefined
  return index === undefined ? undefined : Number(index)
}

/** Delays opening a chat while an arrow key is held, until the key rests. */
function usePendingOpening() {
  const pending = useRef<{ open: () => void; timer: ReturnType<typeof setTimeout> }>(undefined)
  const [operations] = useState(() => {
    const clear = () => {
      clearTimeout(pending.current?.timer)
      const open = pending.current?.open
      pending.current = undefined
      return open
    }
    return {
      clear,
      openNow: () => clear()?.(),
      openAfterRest(open: () => void) {
        pending.current = { open, timer: setTimeout(() => clear()?.(), HELD_OPEN_REST_MS) }
      },
    }
  })
  useEffect(() => () => void operations.clear(), [operations])
  return operations
}

const SKELETON_WIDTHS = [
  ['55%', '90%'],
  ['70%', '82%'],
  ['46%', '95%'],
  ['62%', '76%'],
  ['50%', '88%'],
]
const ListSkeleton = ({ density }: { density: RowDensity }) => (
  <Delayed>
    <div aria-label="Loading chats" className="grid gap-px px-2 pt-6.25" role="status">
      {SKELETON_WIDTHS.map(([title, peek]) => (
        <RowSkeleton density={density} key={title} peekWidth={peek} titleWidth={title} />
      ))}
    </div>
  </Delayed>
)
