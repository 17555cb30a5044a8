import { randomUUID } from 'node:crypto'
import type { ChatId } from '../../ids/folder-name.ts'
import type { ChatListChange, ChatListPosition, ChatListRow } from '../rows/chat-list-row.ts'
import { readChatList } from './read-chat-list.ts'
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

let current: Reading | undefined

export const currentReading = (): Reading | undefined => current

/** Starts a reading. Whoever finds none under way does. */
export function startReading(): Reading {
  const reading: Reading = {
    epoch: randomUUID(),
    rev: 0,
    isWhole: false,
    rows: new Map(),
    followers: new Set(),
    refreshes: new Set(),
    stop: new AbortController(),
    wakeRefreshes: () => {},
  }
  current = reading
  void run(reading)
  return reading
}

async function run(reading: Reading) {
  const { followers, refreshes, stop } = reading
  const tell = (change: ChatListChange) => {
    for (const follower of followers) {
      follower.owed = follower.owed ? 'snapshot' : change
      follower.wake()
    }
  }
  try {
    await readChatList(reading, tell)
  } catch (error) {
    if (!stop.signal.aborted) for (const follower of followers) follower.failed = { error }
  }
  stop.abort()
  if (current === reading) current = undefined
  for (const { wake } of followers) wake()
  followers.clear()
  for (const { done } of refreshes) done()
  refreshes.clear()
}

/**
 * Resolves once a chat's row has been read again, with the position from which the list shows it. To be
 * called when a change is written; nothing while nobody reads the list.
 */
export function refreshChatRow(id: ChatId): Promise<ChatListPosition | undefined> {
  const reading = current
  if (!reading || reading.stop.signal.aborted) return Promise.resolve(undefined)
  return new Promise((done) => {
    reading.refreshes.add({ id, done, taken: false })
    reading.wakeRefreshes()
  })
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
