import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'

/** Words that were sent and are not in the transcript yet, as they stand there meanwhile. */
export type PendingPrompt = {
  message: TranscriptMessage
  /** The messages that the transcript held when they were sent. */
  seen: ReadonlySet<string>
}

/** How far the computer's clock may be set back between a send and its message. */
const CLOCK_STEP_MS = 1000

type Sent = { messages: readonly TranscriptMessage[]; prompt: string; sessionId: SessionId }

/** Nothing for a prompt without words. */
export function pendingPrompt({ messages, prompt, sessionId }: Sent): PendingPrompt | undefined {
  const text = prompt.trim()
  if (!text) return undefined
  const id = StoreId.newMessageId()
  const createdAt = new Date()
  const part = { type: 'text' as const, text, metadata: { createdAt, id: StoreId.newPartId(), messageId: id, sessionId } }
  return {
    message: { id, role: 'user', metadata: { createdAt, sessionId }, parts: [part] },
    seen: new Set(messages.map((message) => message.id)),
  }
}

/**
 * The prompts that still wait for their message, in the order sent. Each stored message settles one of them at most, and only one
 * that was sent before it: a page of older turns can hold the same words.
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

/** The words of a message as they were sent. */
const textOf = ({ parts }: TranscriptMessage): string =>
  parts
    .flatMap((part) => (part.type === 'text' ? part.text : []))
    .join('\n')
    .trim()
