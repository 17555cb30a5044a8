import type { ChatListEvent, ChatListPosition, ChatListRow, HeldChatList } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { foldChatList } from '@tesselwick/workspace/lib/chat-list/rows/fold-chat-list.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { QueryClient } from '@tanstack/react-query'
import { shareEqualDeep } from '../share-equal-deep.ts'

export const CHAT_LIST_KEY = ['chat-list'] as const
/** Whether chats are still on their way: a long list comes in parts. */
export const HAS_MORE_CHATS_KEY = ['chat-list-has-more'] as const
/** How long anybody waits for the list to show a change. */
export const LISTED_WAIT_MS = 3_000

/** What a click shows before the list does: fields to set, where undefined takes one away, or that the chat is gone. */
export type RowChange = 'gone' | Partial<ChatListRow>

type Awaited = {
  position: ChatListPosition
  /** The list that was held when the wait began. */
  since?: string
}
type Paint = { id: ChatId; change: RowChange; landed?: Awaited }
type Waiter = Awaited & { done: () => void }

/** A window's one copy of the chat list. */
type ChatListState = {
  held?: HeldChatList
  /** The epochs held so far. */
  epochs: Set<string>
  /** The newest last. */
  paints: Paint[]
  waiters: Set<Waiter>
}

const states = new WeakMap<QueryClient, ChatListState>()

export function chatListState(client: QueryClient): ChatListState {
  const state = states.get(client) ?? { epochs: new Set(), paints: [], waiters: new Set() }
  states.set(client, state)
  return state
}

/** Takes in an event of the stream. False when it does not go on from what is held: the list has to be read anew. */
export function takeChatListEvent(state: ChatListState, event: ChatListEvent): boolean {
  const held = foldChatList(state.held, event, shareEqualDeep)
  if (!held) return false
  state.held = held
  state.epochs.add(held.epoch)
  return true
}

/**
 * Whether the held list shows what a request did. Revisions of two runs of the list say nothing about each
 * other. But a run that began after the answer shows all that was done before, so once the window holds
 * another run than at the answer, or had already left the answer's run, there is nothing to wait for.
 */
function hasReached({ epochs, held }: Pick<ChatListState, 'epochs' | 'held'>, { position, since }: Awaited): boolean {
  if (!held) return false
  if (held.epoch === position.epoch) return held.rev >= position.rev
  return epochs.has(position.epoch) || held.epoch !== since
}

/** The rows with what was clicked since; nothing before the list was read. The query shares them with those it holds. */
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

/** Puts what is to be shown into the query, after the paints were dropped that the list has caught up with. */
export function show(client: QueryClient): void {
  const state = chatListState(client)
  state.paints = state.paints.filter(({ landed }) => !landed || !hasReached(state, landed))
  const rows = shownChats(state)
  if (rows) client.setQueryData(CHAT_LIST_KEY, rows)
  client.setQueryData(HAS_MORE_CHATS_KEY, state.held?.hasMore === true)
  for (const waiter of state.waiters) if (hasReached(state, waiter)) waiter.done()
}

/**
 * Shows a change of a chat's row at once. `landed` is to be called with the request's answer: the change
 * stays until the list shows it too. `failed` takes it back.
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
      // Nobody reads the list, so there is nothing that could show the change later.
      if (!position) return drop()
      paint.landed = awaited(state, position)
      show(client)
    },
    failed: drop,
  }
}

/** Resolves once the window's list shows what a request did, or after a short wait. */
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
