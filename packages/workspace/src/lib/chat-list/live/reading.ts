import { randomUUID } from 'node:crypto'
import type { ChatId } from '../../ids/folder-name.ts'
import type { ChatListChange, ChatListPosition } from '../rows/chat-list-row.ts'
import { readChatList } from './read-chat-list.ts'
import type { Reading } from './reading-state.ts'

let current: Reading | undefined

export const currentReading = (): Reading | undefined => current

/** Starts a reading. Call this only if there is none. */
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
 * Reads a chat's row again. Resolves with the position from which the list includes it, or with nothing if nobody is reading the list. Call
 * this after writing a change.
 */
export function refreshChatRow(id: ChatId): Promise<ChatListPosition | undefined> {
  const reading = current
  if (!reading || reading.stop.signal.aborted) return Promise.resolve(undefined)
  return new Promise((done) => {
    reading.refreshes.add({ id, done, taken: false })
    reading.wakeRefreshes()
  })
}
