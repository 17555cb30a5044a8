import { unwrap } from '@tesselwick/shared/result.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { TranscriptProjection, type TranscriptFeedEvent } from '@tesselwick/workspace/lib/transcript/feed.ts'
import { changedMessageBatches, type ChangedMessages } from './changed-message-batches.ts'
import { readForWindows, type SessionOfChat, type TranscriptReads } from './transcript-reads.ts'

/**
 * A session's last turns, and then what moves in it, for one reader. A reader that falls behind gets the
 * difference to the present in one event. Throws the read's error when the session cannot be read.
 */
export async function* transcriptFeed(
  session: SessionOfChat,
  reads: TranscriptReads,
  signal?: AbortSignal,
): AsyncGenerator<TranscriptFeedEvent, void, void> {
  /** The last of its chat's messages that a task begins with. It mostly goes on there, being the one that started the task. */
  let begunWith: MessageId | undefined
  const isBegunWith = (id: MessageId) => begunWith !== undefined && id <= begunWith
  // Before the first read: what changes during it comes with the first batch.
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
    // Nobody listened for it yet during that read.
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
