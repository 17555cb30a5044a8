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
  { agent = false, id, sessionId }: { agent?: boolean; id: ChatId | ((id: ChatId) => boolean); sessionId?: SessionId },
  signal?: AbortSignal,
): AsyncIterableIterator<ChangedMessages, void, void> {
  let held = noChanges()
  let isOver = false
  let news = Promise.withResolvers<void>()
  const wake = () => {
    news.resolve()
    news = Promise.withResolvers()
  }

  const take = ({ id: chat, kind, message }: RecordChange) => {
    if (typeof id === 'function' ? !id(chat) : id !== chat) return
    const isWanted = message && (!sessionId || message.sessionId === sessionId)
    if (isWanted) {
      const [to, from] = message.removed ? [held.removed, held.updated] : [held.updated, held.removed]
      from.delete(message.id)
      to.add(message.id)
    }
    const isNewsOfAgent = agent && kind === 'agent'
    held.agent ||= isNewsOfAgent
    if (isWanted || isNewsOfAgent) wake()
  }
  const stop = signal?.aborted ? () => {} : publisher.subscribe('record.changed', take)
  const end = () => {
    isOver = true
    stop()
    signal?.removeEventListener('abort', end)
    wake()
  }
  if (signal?.aborted) end()
  else signal?.addEventListener('abort', end, { once: true })

  return {
    async next() {
      while (!isOver && !held.agent && !held.removed.size && !held.updated.size) await news.promise
      if (isOver) return { done: true, value: undefined }
      const value = held
      held = noChanges()
      return { done: false, value }
    },
    return() {
      end()
      return Promise.resolve({ done: true, value: undefined })
    },
    [Symbol.asyncIterator]() {
      return this
    },
  }
}

const noChanges = (): ChangedMessages => ({ agent: false, removed: new Set(), updated: new Set() })
