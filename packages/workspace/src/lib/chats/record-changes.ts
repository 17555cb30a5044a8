import { heldFeed } from '@tesselwick/shared/held-feed.ts'
import { host } from '../host.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import type { RecordChange } from '../topics.ts'

/** Tells everybody who reads the chat that something of it changed. Whoever changes records or what a chat shows calls it. */
export function recordChanged(id: ChatId, kind: RecordChange['kind'], more: Pick<RecordChange, 'live' | 'message'> = {}): void {
  if (kind === 'session' && !more.live) count(id, more.message?.sessionId)
  host.publisher.publish('record.changed', { id, kind, ...more })
}

/** How often the written records of a chat changed: in all, of no session in particular, and of each session. */
type Changes = { all: number; unnamed: number; sessions: Map<SessionId, number> }
const changes = new Map<ChatId, Changes>()

function count(id: ChatId, sessionId: SessionId | undefined) {
  const counts = changes.get(id) ?? { all: 0, unnamed: 0, sessions: new Map<SessionId, number>() }
  changes.set(id, counts)
  counts.all++
  if (sessionId) counts.sessions.set(sessionId, (counts.sessions.get(sessionId) ?? 0) + 1)
  else counts.unnamed++
}

/** Moves with every change to the chat's written records, or with those alone that one session may read. */
export function changesOf(id: ChatId, sessionId?: SessionId): number {
  const counts = changes.get(id)
  if (!counts) return 0
  return sessionId ? counts.unnamed + (counts.sessions.get(sessionId) ?? 0) : counts.all
}

/**
 * The changes from this call on, in batches: each pull answers all that came since the one before, one
 * for each chat and kind, so a slow reader has no backlog.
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
