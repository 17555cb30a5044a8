import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import type { SentWords } from '../../../common/chats/contexts.ts'

/** A prompt that was sent but has no message in the transcript yet, as the message that stands in for it. */
export type PendingPrompt = {
  message: TranscriptMessage
  /** The ids of the messages that the transcript held when the prompt was sent. */
  seen: ReadonlySet<string>
}

/** How far the computer's clock may be set back between a send and its message. */
const CLOCK_STEP_MS = 1000

type Sent = { messages: readonly TranscriptMessage[]; sent: SentWords; sessionId: SessionId }

/** Returns undefined for a prompt without text. */
export function pendingPrompt({ messages, sent, sessionId }: Sent): PendingPrompt | undefined {
  const text = sent.prompt.trim()
  if (!text) return undefined
  const id = StoreId.newMessageId()
  const createdAt = new Date()
  const metadataOf = () => ({ createdAt, id: StoreId.newPartId(), messageId: id, sessionId })
  const attachments = attachmentsOf(sent)
  const parts = [
    ...(sent.viewing ? [{ type: 'data-viewContext' as const, data: sent.viewing, metadata: metadataOf() }] : []),
    ...(attachments ? [{ type: 'data-attachments' as const, data: attachments, metadata: metadataOf() }] : []),
    ...(sent.asks?.length ? [{ type: 'data-asks' as const, data: { asks: sent.asks }, metadata: metadataOf() }] : []),
    { type: 'text' as const, text, metadata: metadataOf() },
  ]
  return {
    message: { id, role: 'user', metadata: { createdAt, sessionId }, parts },
    seen: new Set(messages.map((message) => message.id)),
  }
}

/** Includes the attachments, so that the prompt has its full height at once and doesn't grow when its message arrives. */
function attachmentsOf({ files = [], folders = [] }: SentWords): DataParts['attachments'] | undefined {
  if (!files.length && !folders.length) return undefined
  return {
    files: files.map(({ filename, mimeType = '', size = 0, ...file }) => {
      const filePath = 'path' in file ? file.path : filename
      return { agentPath: '', filename, filePath, mimeType, modifiedAt: 0, size }
    }),
    folders,
  }
}

/**
 * The prompts still waiting for their message, in the order sent. A stored message settles at most one of them, and only a prompt that was
 * sent before it: an older turn may contain the same text.
 */
export function unsettledPrompts(pending: readonly PendingPrompt[], messages: readonly TranscriptMessage[]): PendingPrompt[] {
  const claimed = new Set<string>()
  return pending.filter((entry) => {
    const words = textOf(entry.message)
    const stored = messages.find((message) => !claimed.has(message.id) && isStoredFor(entry, message) && textOf(message) === words)
    if (stored) claimed.add(stored.id)
    return !stored
  })
}

function isStoredFor({ message: sent, seen }: PendingPrompt, { id, metadata, role }: TranscriptMessage): boolean {
  if (role !== 'user' || metadata.sessionId !== sent.metadata.sessionId || seen.has(id)) return false
  return metadata.createdAt.getTime() >= sent.metadata.createdAt.getTime() - CLOCK_STEP_MS
}

const textOf = ({ parts }: TranscriptMessage): string =>
  parts
    .flatMap((part) => (part.type === 'text' ? part.text : []))
    .join('\n')
    .trim()
