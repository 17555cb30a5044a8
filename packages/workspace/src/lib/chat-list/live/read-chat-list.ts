import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { chatAgents } from '../../chats/chat-agents.ts'
import { allChatsFound, hasFoundAllChats, listChatIds, resolveChat, sessionOfChat } from '../../chats/chat-index.ts'
import { recordChangeCount, recordChanges } from '../../chats/record-changes.ts'
import { host } from '../../host.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import type { RecordChange } from '../../topics.ts'
import { keepAskedAt, newestKept } from '../kept-digests.ts'
import { listedChats, loadShared } from '../listed-chats.ts'
import type { ChatListChange } from '../rows/chat-list-row.ts'
import { sayAppStoreChanges } from './app-store-changes.ts'
import { heldReads } from './held-reads.ts'
import { FIRST_PART, READ_AT_ONCE, refreshesOf, type Reading, type Refresh } from './reading-state.ts'
import { chatListRereads, type Cause } from './rereads.ts'
import { atMoment, collapsed, mergeGenerators } from './streams.ts'

/** Each write is announced twice: when it is requested and when it is done. With this wait, one read covers both. */
const WRITTEN_WAIT_MS = 50
/** A chat at work changes all the time. */
const AT_WORK_WAIT_MS = 300
/** While a reply is arriving, the row only shows the current step. */
const ARRIVING_WAIT_MS = 1_000
/**
 * A chat can be unreadable while another program locks its files, for example. Nothing announces when that is over, so try again after this
 * time.
 */
const UNREADABLE_WAIT_MS = 30_000
/** A chat that takes longer to read is listed later. */
const PATIENCE_MS = 500

type Event = Part | { changes: RecordChange[] } | { refreshes: Refresh[] } | { due: ChatId[] } | 'apps' | 'try-again'

/** Chats that are read for the first time. */
type Part = { first: ChatId[]; isLast: boolean }

/** Reads all rows once, the newest chats first. After that, reads the rows that changes affect, until `reading` is stopped. */
export async function readChatList(reading: Reading, tell: (change: ChatListChange) => void): Promise<void> {
  const { epoch, rows } = reading
  const { signal } = reading.stop
  const rereads = chatListRereads()
  const held = heldReads(signal)
  /** How many written changes of each chat its row already includes. */
  const takenIn = new Map<ChatId, number>()
  const unreadable = new Set<ChatId>()
  const nextTry = atMoment(signal)
  let shared = { knownApps: new Set() as ReadonlySet<string> }
  // Subscribe before the first read, so that chats that change during it are read again.
  const changes = recordChanges({ signal, keep: ({ kind }) => kind === 'session' || kind === 'agent' })
  const appChanges = collapsed(host.publisher.subscribe('app.updated', signal))
  const stopApps = sayAppStoreChanges()
  signal.addEventListener('abort', stopApps, { once: true })

  let firstReadMs = 0

  async function read(ids: readonly ChatId[], patienceMs?: number) {
    const began = performance.now()
    for (const id of ids) {
      held.drop(id)
      takenIn.set(id, recordChangeCount(id))
    }
    const late = new Set<ChatId>()
    const onLate = (id: ChatId, reading: Promise<unknown>) => {
      late.add(id)
      const follow = () => held.hold(id, 0)
      reading.then(follow, follow)
    }
    const found = await listedChats(ids, shared, patienceMs === undefined ? undefined : { ms: patienceMs, onLate })
    const missing = ids.filter((id) => !found.has(id) && !late.has(id))
    for (const id of found.keys()) unreadable.delete(id)
    const isAwaited = unreadable.size > 0
    for (const id of missing) if (sessionOfChat(id)) unreadable.add(id)
    if (!isAwaited && unreadable.size) nextTry.set(Date.now() + UNREADABLE_WAIT_MS)
    return { found, missing, ms: performance.now() - began }
  }

  async function readFirst({ first, isLast }: Part) {
    await readAgain(first, 'first', isLast)
  }

  async function readAgain(ids: readonly ChatId[], cause: Cause | 'first', isWhole = reading.isWhole) {
    // A caller that asked for a row waits however long it takes. All other reads skip slow chats.
    const { found, missing, ms } = await read(ids, cause === 'asked' ? undefined : PATIENCE_MS)
    if (signal.aborted) return
    const removed = missing.filter((id) => rows.delete(id))
    const upserts = Array.from(found.values()).filter((row) => !deepEqual(row, rows.get(row.id)))
    const fresh = upserts.filter(({ id }) => !rows.has(id)).length
    for (const row of upserts) {
      const before = rows.get(row.id)
      if (before && before.lastUserMessageAt !== row.lastUserMessageAt) keepAskedAt(row.id, row.lastUserMessageAt)
      rows.set(row.id, row)
    }
    if (cause === 'first') {
      reading.isWhole = isWhole
      firstReadMs += ms
      if (isWhole) rereads.first({ ms: firstReadMs, read: rows.size })
    } else rereads.burst({ cause, fresh, listed: rows.size, ms, read: ids.length })
    if (cause !== 'first' && !removed.length && !upserts.length) return
    const more = !reading.isWhole && { hasMore: true as const }
    tell({ kind: 'change', epoch, from: reading.rev, rev: ++reading.rev, removed, upserts, ...more })
  }

  /** Returns the chats to read right away, and delays the others. */
  function toReadNow(batch: readonly RecordChange[]): ChatId[] {
    const now = new Set<ChatId>()
    for (const { id, kind, live } of batch) {
      if (kind === 'agent') now.add(id)
      else if (live) held.hold(id, ARRIVING_WAIT_MS)
      else if (recordChangeCount(id) !== takenIn.get(id)) held.hold(id, chatAgents().isWorking(id) ? AT_WORK_WAIT_MS : WRITTEN_WAIT_MS)
    }
    return Array.from(now)
  }

  try {
    shared = await loadShared()
    const found = likelyNewestFirst()
    const newest = { first: found.slice(0, 2 * FIRST_PART), isLast: hasFoundAllChats() && found.length <= 2 * FIRST_PART }
    await readFirst(newest)
    const events = mergeGenerators<Event>(
      othersInParts(newest),
      mapped(changes, (batch) => ({ changes: batch })),
      mapped(refreshesOf(reading), (refreshes) => ({ refreshes })),
      mapped(held.due(), (due) => ({ due })),
      mapped(appChanges, () => 'apps' as const),
      mapped(nextTry.fires(), () => 'try-again' as const),
    )
    for await (const event of events) {
      if (event === 'apps') {
        const before = shared
        shared = await loadShared()
        // Rebuilds all rows from their digests, without reading any chat. Only rows that name an app change.
        if (!deepEqual(Array.from(before.knownApps), Array.from(shared.knownApps))) await readAgain(Array.from(rows.keys()), 'apps')
      } else if (event === 'try-again') {
        const ids = Array.from(unreadable)
        unreadable.clear()
        await readAgain(ids, 'unreadable')
      } else if ('first' in event) await readFirst(event)
      else if ('changes' in event) await readAgain(toReadNow(event.changes), 'changed')
      else if ('due' in event) await readAgain(event.due, 'held')
      else {
        await readAgain(Array.from(new Set(event.refreshes.map(({ id }) => id))), 'asked')
        for (const refresh of event.refreshes) {
          reading.refreshes.delete(refresh)
          refresh.done(signal.aborted ? undefined : { epoch, rev: reading.rev })
        }
      }
    }
  } finally {
    stopApps()
    held.stop()
  }
}

/**
 * All chats found so far. First those in which the person wrote most recently, as far as the saved digests tell, then the others by the day
 * on which they were made.
 */
function likelyNewestFirst(): ChatId[] {
  // A chat's id begins with the day on which it was made.
  const ids = listChatIds().toSorted().toReversed()
  const kept = newestKept(FIRST_PART).flatMap((id) => resolveChat(id) ?? [])
  return Array.from(new Set([...kept, ...ids]))
}

/** Waits until all chats are found, then yields those after the first part. */
async function* othersInParts({ first, isLast }: Part): AsyncGenerator<Part, void, void> {
  if (isLast) return
  await allChatsFound()
  const read = new Set(first)
  const ids = likelyNewestFirst().filter((id) => !read.has(id))
  do yield { first: ids.splice(0, READ_AT_ONCE), isLast: !ids.length }
  while (ids.length)
}

async function* mapped<From, To>(source: AsyncIterable<From>, to: (value: From) => To): AsyncGenerator<To, void, void> {
  for await (const value of source) yield to(value)
}
