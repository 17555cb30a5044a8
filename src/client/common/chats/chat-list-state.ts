import type { ChatListEvent, ChatListPosition, ChatListRow, HeldChatList } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { foldChatList } from '@tesselwick/workspace/lib/chat-list/rows/fold-chat-list.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { QueryClient } from '@tanstack/react-query'
import { shareEqualDeep } from '../../kit/tools/share-equal-deep.ts'

export const CHAT_LIST_KEY = ['chat-list'] as const
/** Whether more chats are still loading: a long list arrives in parts. */
export const HAS_MORE_CHATS_KEY = ['chat-list-has-more'] as const
/** The longest time to wait until the list shows a change. */
export const LISTED_WAIT_MS = 3_000

/**
 * What a row shows after a click, before the list confirms it: the changed fields, with undefined for a removed one, or that the chat is
 * gone.
 */
export type RowChange = 'gone' | Partial<ChatListRow>

type Awaited = {
  position: ChatListPosition
  /** The epoch of the list that the window had when the wait began. */
  since?: string
}
type Paint = { id: ChatId; change: RowChange; landed?: Awaited }
type Waiter = Awaited & { done: () => void }

/** A window's only copy of the chat list. */
type ChatListState = {
  held?: HeldChatList
  /** The epochs of all lists that the window has had. */
  epochs: Set<string>
  /** Changes that the list doesn't show yet, the newest last. */
  paints: Paint[]
  waiters: Set<Waiter>
}

const states = new WeakMap<QueryClient, ChatListState>()

export function chatListState(client: QueryClient): ChatListState {
  const state = states.get(client) ?? { epochs: new Set(), paints: [], waiters: new Set() }
  states.set(client, state)
  return state
}

/** Applies an event of the stream. Returns false if the event doesn't follow on the current list, which must then be read again. */
export function takeChatListEvent(state: ChatListState, event: ChatListEvent): boolean {
  const held = foldChatList(state.held, event, shareEqualDeep)
  if (!held) return false
  state.held = held
  state.epochs.add(held.epoch)
  return true
}

/**
 * Whether the window's list includes the result of a request. An epoch is one run of the list, and revisions can only be compared within
 * one. But a run that began after the answer includes everything from before. So there is nothing to wait for if the window now has another
 * run than at the answer, or had already moved on from the answer's run.
 */
function hasReached({ epochs, held }: Pick<ChatListState, 'epochs' | 'held'>, { position, since }: Awaited): boolean {
  if (!held) return false
  if (held.epoch === position.epoch) return held.rev >= position.rev
  return epochs.has(position.epoch) || held.epoch !== since
}

/** Returns the rows with the changes from recent clicks, or undefined before the list has been read. The rows are shared with the query. */
function shownChats({ held, paints }: Pick<ChatListState, 'held' | 'paints'>): readonly ChatListRow[] | undefined {
  if (!held || !paints.length) return held?.rows
  const changes = Map.groupBy(paints, ({ id }) => id)
  return held.rows.flatMap((row) => {
    const own = changes.get(row.id)
    if (!own) return row
    if (own.some(({ change }) => change === 'gone')) return []
    const all = Object.assign({}, row, ...own.map(({ change }) => change)) as ChatListRow
    return Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined)) as ChatListRow
  })
}

/** Drops the changes that the list now includes itself, and updates the query with what the window should show. */
export function show(client: QueryClient): void {
  const state = chatListState(client)
  state.paints = state.paints.filter(({ landed }) => !landed || !hasReached(state, landed))
  const rows = shownChats(state)
  if (rows) client.setQueryData(CHAT_LIST_KEY, rows)
  client.setQueryData(HAS_MORE_CHATS_KEY, state.held?.hasMore === true)
  for (const waiter of state.waiters) if (hasReached(state, waiter)) waiter.done()
}

/**
 * Shows a change of a chat's row at once. Call `landed` with the request's answer: the change then stays until the list includes it.
 * `failed` undoes the change.
 */
export function paintChatRow(client: QueryClient, id: ChatId, change: RowChange) {
  const state = chatListState(client)
  const paint: Paint = { id, change }
  state.paints.push(paint)
  show(client)
  const drop = () => {
    state.paints = state.paints.filter((other) => other !== paint)
    show(client)
  }
  return {
    landed(position: ChatListPosition | undefined) {
      // Nobody reads the list, so it would never confirm the change.
      if (!position) return drop()
      paint.landed = awaited(state, position)
      show(client)
    },
    failed: drop,
  }
}

/** Resolves once the window's list includes the result of a request, or after a short wait. */
export function chatListed(client: QueryClient, position: ChatListPosition | undefined): Promise<void> {
  const state = chatListState(client)
  if (!position || hasReached(state, awaited(state, position))) return Promise.resolve()
  return new Promise((resolve) => {
    const done = () => {
      clearTimeout(timer)
      state.waiters.delete(waiter)
      resolve()
    }
    const waiter: Waiter = { ...awaited(state, position), done }
    const timer = setTimeout(done, LISTED_WAIT_MS)
    state.waiters.add(waiter)
  })
}

const awaited = ({ held }: ChatListState, position: ChatListPosition): Awaited => ({ position, ...(held && { since: held.epoch }) })
