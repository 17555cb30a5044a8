import { randomUUID } from 'node:crypto'
import type { ChatId } from '../../ids/folder-name.ts'
import type { ChatListChange, ChatListPosition } from '../rows/chat-list-row.ts'
import { readChatList } from './read-chat-list.ts'
import type { Reading } from './reading-state.ts'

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
