import type { ChatId } from '../../ids/folder-name.ts'
import type { ChatListChange, ChatListPosition, ChatListRow } from '../rows/chat-list-row.ts'
import { woken } from './streams.ts'

/** A reader of the list. One that falls behind by two changes is owed the list as it then is, never a queue of changes. */
export type Follower = { owed?: ChatListChange | 'snapshot'; failed?: { error: unknown }; wake: () => void }

/** A request for a chat's row to be read again; it is answered with the position from which the list shows it. */
export type Refresh = { id: ChatId; done: (position?: ChatListPosition) => void; taken: boolean }

/** How many chats are read and sent first: some screenfuls. */
export const FIRST_PART = 100
/** How many chats are read at a time. Whoever changes one meanwhile waits for no more than these. */
export const READ_AT_ONCE = 500

/** The process's one live reading of the chat list, whatever the number of its readers. */
export type Reading = {
  readonly epoch: string
  /** The last change; 0 until the newest chats were read. */
  rev: number
  /** Whether every chat was read once. */
  isWhole: boolean
  readonly rows: Map<ChatId, ChatListRow>
  readonly followers: Set<Follower>
  readonly refreshes: Set<Refresh>
  readonly stop: AbortController
  /** Wakes the loop for a new request. */
  wakeRefreshes: () => void
}

/** At each pull all requests that none took before. */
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
