import { unwrap } from '@tesselwick/shared/result.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { TranscriptProjection, type TranscriptFeedEvent } from '@tesselwick/workspace/lib/transcript/feed.ts'
import { heldFeed } from '@tesselwick/shared/held-feed.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { RecordChange } from '@tesselwick/workspace/lib/topics.ts'
import { readForWindows, type SessionOfChat, type TranscriptReads } from './transcript-reads.ts'
import { publisher } from '../base/publisher.ts'

/**
 * Yields a session's last turns, and then its changes, for one reader. A slow reader gets everything that it missed in one event. Throws if
 * the session can't be read.
 */
export async function* transcriptFeed(
  session: SessionOfChat,
  reads: TranscriptReads,
  signal?: AbortSignal,
): AsyncGenerator<TranscriptFeedEvent, void, void> {
  /**
   * The last message that a task inherited from its chat. It usually changes further, because it contains the call that started the task.
   */
  let begunWith: MessageId | undefined
  const isBegunWith = (id: MessageId) => begunWith !== undefined && id <= begunWith
  // Subscribe before the first read, so that changes during the read arrive with the first batch.
  const batches = changedMessageBatches({ alsoOf: isBegunWith, id: session.chatId, sessionId: session.sessionId }, signal)
  const leave = reads.attendChatArrivals(session.chatId)
  signal?.addEventListener('abort', leave, { once: true })
  const projection = new TranscriptProjection()
  const reset = async () => {
    const { messages, writtenOn } = unwrap(await readForWindows(reads, session))
    begunWith = messages.findLast(({ metadata, role }) => metadata.sessionId !== session.sessionId && role !== 'session-context')?.id
    return projection.reset(messages, writtenOn)
  }
  const update = async ({ removed, updated }: ChangedMessages) => {
    const read = await readForWindows(reads, session, { only: updated })
    if (!read.ok) return reset()
    const { messages, writtenOn } = read.value
    const found = new Set(messages.map(({ id }) => id))
    const event = projection.update({ changed: messages, removed: [...removed, ...updated.difference(found)], writtenOn })
    return projection.isEmptied ? reset() : event
  }
  try {
    yield await reset()
    // Changes to this message weren't followed during the first read, so send it once more.
    const begun = begunWith && (await update({ agent: false, removed: new Set(), updated: new Set([begunWith]) }))
    if (begun) yield begun
    for await (const batch of batches) {
      const event = await update(batch)
      if (event) yield event
    }
  } finally {
    signal?.removeEventListener('abort', leave)
    leave()
    await batches.return?.()
  }
}

/** What has changed since the last batch. Each message is listed once, in its latest state. */
type ChangedMessages = {
  /** Whether a chat's agent started or stopped working. Only set if requested. */
  agent: boolean
  removed: Set<MessageId>
  updated: Set<MessageId>
}

/**
 * Yields the changed messages of one chat, or of every chat for which `id` returns true. Subscribes when called, so a reader that calls it
 * before its first read misses nothing. Changes that arrive while the reader is busy are collected in one batch.
 */
function changedMessageBatches(
  {
    agent = false,
    alsoOf,
    id,
    sessionId,
  }: {
    agent?: boolean
    /** Selects messages of other sessions that should also be reported once they are written. */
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
