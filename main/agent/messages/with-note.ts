import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'

/** Adds a note for the agent to a message. A turn reads only one such part, so notes are joined. */
export function withNote(message: SessionMessage, note: string): SessionMessage {
  const { id: messageId, metadata, parts } = message
  const index = parts.findIndex(({ type }) => type === 'data-intent')
  if (index >= 0) {
    const before = parts[index] as DataPart<'intent'>
    return { ...message, parts: parts.with(index, { ...before, data: { text: `${before.data.text}\n\n${note}` } }) }
  }
  const { createdAt, sessionId } = metadata
  const intent: DataPart<'intent'> = {
    type: 'data-intent',
    data: { text: note },
    metadata: { id: StoreId.newPartId(), createdAt, messageId, sessionId },
  }
  return { ...message, parts: [...parts, intent] }
}
