import type { ChatId } from '../../ids/folder-name.ts'
import type { ChatListChange, ChatListEvent, ChatListRow } from '../rows/chat-list-row.ts'
import { foldChatList, listedBefore } from '../rows/fold-chat-list.ts'
import { FIRST_PART, type Follower, type Reading } from './reading-state.ts'
import { currentReading, startReading } from './reading.ts'
import { woken } from './streams.ts'

/** How long the list is kept up to date without any reader, so that a window that reloads finds it ready. */
const LINGER_MS = 60_000
const lingering = new WeakMap<Reading, NodeJS.Timeout>()

/**
 * The live chat list. Yields the newest chats at once, then the others in parts, and after that every change. Ends when the underlying
 * reading ends.
 */
export async function* followChatList(signal?: AbortSignal): AsyncGenerator<ChatListEvent, void, void> {
  if (signal?.aborted) return
  const held = currentReading()
  // A reading that has just been stopped is still there until it ends. Don't join it.
  const reading = held && !held.stop.signal.aborted ? held : startReading()
  clearTimeout(lingering.get(reading))
  const follower: Follower = { ...(reading.rev && { owed: 'snapshot' }), wake: () => {} }
  const sending = sendingOf(reading)
  reading.followers.add(follower)
  const end = () => follower.wake()
  signal?.addEventListener('abort', end, { once: true })
  try {
    while (!signal?.aborted) {
      const { failed, owed } = follower
      if (owed) {
        follower.owed = undefined
        yield sending.next(owed)
        if (!sending.isBehind()) continue
        // Let other work run before the next part.
        await new Promise(setImmediate)
        follower.owed = 'snapshot'
      } else if (failed) throw failed.error
      else if (reading.stop.signal.aborted) return
      else await woken((wake) => (follower.wake = wake))
    }
  } finally {
    signal?.removeEventListener('abort', end)
    reading.followers.delete(follower)
    if (!reading.followers.size) lingering.set(reading, setTimeout(() => reading.stop.abort(), LINGER_MS).unref())
  }
}

/** How many more chats a reader is sent per part. */
const NEXT_PART = 2_000

/** Knows what one reader was sent, so that it is never sent the same row twice. */
function sendingOf(reading: Reading) {
  const sent = new Map<ChatId, ChatListRow>()
  let sentRev: number | undefined
  let isBehind = true

  /** Collects what this reader hasn't been sent yet: changes to rows it has, and the newest rows it doesn't have. */
  function lacking(): ChatListChange {
    const { epoch, rev, rows } = reading
    const changed: ChatListRow[] = []
    const unsent: ChatListRow[] = []
    for (const row of rows.values()) {
      const before = sent.get(row.id)
      if (!before) unsent.push(row)
      else if (before !== row) changed.push(row)
    }
    const part = unsent
      .toSorted((one, other) => other.lastUserMessageAt - one.lastUserMessageAt)
      .slice(0, sentRev === undefined ? FIRST_PART : NEXT_PART)
    isBehind = part.length < unsent.length
    const removed = Array.from(sent.keys()).filter((id) => !rows.has(id))
    const hasMore = isBehind || !reading.isWhole
    return { kind: 'change', epoch, from: sentRev ?? 0, rev, removed, upserts: [...changed, ...part], ...(hasMore && { hasMore }) }
  }

  return {
    isBehind: () => isBehind,
    next(owed: ChatListChange | 'snapshot'): ChatListEvent {
      const isFirst = sentRev === undefined
      const change = owed === 'snapshot' || isBehind ? lacking() : owed
      for (const id of change.removed) sent.delete(id)
      for (const row of change.upserts) sent.set(row.id, row)
      sentRev = change.rev
      if (!isFirst) return change
      const { epoch, hasMore, rev, upserts } = change
      return { kind: 'snapshot', epoch, rev, rows: upserts.toSorted(listedBefore), ...(hasMore && { hasMore }) }
    },
  }
}

/** Yields the whole list, and again after each change. */
export async function* liveChatList(signal?: AbortSignal): AsyncGenerator<readonly ChatListRow[], void, void> {
  let held: ReturnType<typeof foldChatList>
  for await (const event of followChatList(signal)) {
    held = foldChatList(held, event)
    if (held && !held.hasMore) yield held.rows
  }
}
