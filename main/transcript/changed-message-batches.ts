import { heldFeed } from '@tesselwick/shared/held-feed.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { RecordChange } from '@tesselwick/workspace/lib/topics.ts'
import { publisher } from '../base/publisher.ts'

/** What changed since the batch before, each message once and as it was last heard of. */
export type ChangedMessages = {
  /** Whether a chat's agent began or stopped working; only for those who asked. */
  agent: boolean
  removed: Set<MessageId>
  updated: Set<MessageId>
}

/**
 * The changed messages of one chat, or of all that `id` says yes to. Listening begins with this call, so a
 * reader that calls it before its first read misses nothing; however long it then takes, one batch waits.
 */
export function changedMessageBatches(
  {
    agent = false,
    alsoOf,
    id,
    sessionId,
  }: {
    agent?: boolean
    /** Other sessions' messages that count beside those of `sessionId`, as far as they are written. */
    alsoOf?: (message: MessageId) => boolean
    id: ChatId | ((id: ChatId) => boolean)
    sessionId?: SessionId
  },
  signal?: AbortSignal,
): AsyncIterableIterator<ChangedMessages, void, void> {
  let held = noChanges()
  return heldFeed({
    signal,
    listen: (wake) =>
      publisher.subscribe('record.changed', ({ id: chat, kind, live, message }: RecordChange) => {
        if (typeof id === 'function' ? !id(chat) : id !== chat) return
        const isWanted = message && (!sessionId || message.sessionId === sessionId || (!live && alsoOf?.(message.id)))
        if (isWanted) {
          const [to, from] = message.removed ? [held.removed, held.updated] : [held.updated, held.removed]
          from.delete(message.id)
          to.add(message.id)
        }
        const isNewsOfAgent = agent && kind === 'agent'
        held.agent ||= isNewsOfAgent
        if (isWanted || isNewsOfAgent) wake()
      }),
    take() {
      if (!held.agent && !held.removed.size && !held.updated.size) return undefined
      const batch = held
      held = noChanges()
      return batch
    },
  })
}

const noChanges = (): ChangedMessages => ({ agent: false, removed: new Set(), updated: new Set() })
