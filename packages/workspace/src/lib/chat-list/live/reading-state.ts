import type { ChatId } from '../../ids/folder-name.ts'
import type { ChatListChange, ChatListPosition, ChatListRow } from '../rows/chat-list-row.ts'
import { woken } from './streams.ts'

/** A reader of the list. If it falls behind by two changes, it gets the whole current list instead of a queue of changes. */
export type Follower = { owed?: ChatListChange | 'snapshot'; failed?: { error: unknown }; wake: () => void }

/** A request to read a chat's row again. `done` gets the position from which the list includes it. */
export type Refresh = { id: ChatId; done: (position?: ChatListPosition) => void; taken: boolean }

/** How many chats are read and sent first: enough to fill a few screens. */
export const FIRST_PART = 100
/** How many chats are read at a time. A chat that changes meanwhile has to wait until they are done. */
export const READ_AT_ONCE = 500

/** The one live reading of the chat list in this process, shared by all readers. */
export type Reading = {
  readonly epoch: string
  /** The number of the latest change. 0 until the newest chats have been read. */
  rev: number
  /** Whether all chats have been read at least once. */
  isWhole: boolean
  readonly rows: Map<ChatId, ChatListRow>
  readonly followers: Set<Follower>
  readonly refreshes: Set<Refresh>
  readonly stop: AbortController
  /** Call this after adding to `refreshes`. */
  wakeRefreshes: () => void
}

/** Yields the requests that haven't been taken yet, all at once. */
export async function* refreshesOf(reading: Reading): AsyncGenerator<Refresh[], void, void> {
  const { refreshes, stop } = reading
  stop.signal.addEventListener('abort', () => reading.wakeRefreshes(), { once: true })
  while (!stop.signal.aborted) {
    const open = Array.from(refreshes).filter(({ taken }) => !taken)
    for (const refresh of open) refresh.taken = true
    if (open.length) yield open
    else await woken((wake) => (reading.wakeRefreshes = wake))
  }
}
