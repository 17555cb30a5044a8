import { heldFeed } from '@tesselwick/shared/held-feed.ts'
import { host } from '../host.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import type { RecordChange } from '../topics.ts'

/** Announces that a chat has changed. Call this after changing its records or anything else that is shown of it. */
export function recordChanged(id: ChatId, kind: RecordChange['kind'], more: Pick<RecordChange, 'live' | 'message'> = {}): void {
  if (kind === 'session' && !more.live) count(id, more.message?.sessionId)
  host.publisher.publish('record.changed', { id, kind, ...more })
}

/** Counts the changes to a chat's written records: all of them, those that belong to no session, and those of each session. */
type Changes = { all: number; unnamed: number; sessions: Map<SessionId, number> }
const changes = new Map<ChatId, Changes>()

function count(id: ChatId, sessionId: SessionId | undefined) {
  const counts = changes.get(id) ?? { all: 0, unnamed: 0, sessions: new Map<SessionId, number>() }
  changes.set(id, counts)
  counts.all++
  if (sessionId) counts.sessions.set(sessionId, (counts.sessions.get(sessionId) ?? 0) + 1)
  else counts.unnamed++
}

/** A number that grows with every change to the chat's written records. With `sessionId`, only changes that this session may read count. */
export function recordChangeCount(id: ChatId, sessionId?: SessionId): number {
  const counts = changes.get(id)
  if (!counts) return 0
  return sessionId ? counts.unnamed + (counts.sessions.get(sessionId) ?? 0) : counts.all
}

/**
 * Yields the changes from this call on, in batches. Each batch has everything since the last one, at most one entry per chat and kind, so a
 * slow reader has no backlog.
 */
export function recordChanges({
  signal,
  keep = () => true,
}: { signal?: AbortSignal; keep?: (change: RecordChange) => boolean } = {}): AsyncIterableIterator<RecordChange[], void, void> {
  const held = new Map<string, RecordChange>()
  return heldFeed({
    signal,
    listen: (wake) =>
      host.publisher.subscribe('record.changed', (change) => {
        if (!keep(change)) return
        const key = `${change.id} ${change.kind}`
        const before = held.get(key)
        const { live: _, ...written } = change
        held.set(key, before && !before.live ? written : change)
        wake()
      }),
    take() {
      if (!held.size) return undefined
      const batch = Array.from(held.values())
      held.clear()
      return batch
    },
  })
}
