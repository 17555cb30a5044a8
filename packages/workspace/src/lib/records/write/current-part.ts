import { findById } from '../../ids/id-order.ts'
import type { MessageId, PartId, SessionId } from '../../ids/store-id.ts'
import { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import type { FoldedSession } from '../fold/folded-chat.ts'

export type PartIds = { sessionId: SessionId; messageId: MessageId; partId: PartId }

/** The part as the folded records have it. */
export function foldedPart(session: FoldedSession | undefined, { messageId, partId }: Omit<PartIds, 'sessionId'>) {
  return session && findById(session.messages, messageId)?.parts.find(({ metadata }) => metadata.id === partId)
}

/** The same for a caller that does not know the part's message, which takes a look at all of them. */
export function partAnywhere(session: FoldedSession | undefined, partId: PartId) {
  const message = session?.messages.findLast(({ parts }) => parts.some(({ metadata }) => metadata.id === partId))
  return message?.parts.find(({ metadata }) => metadata.id === partId)
}

/** Whether a call has come to its end, after which nothing that is still arriving may stand in its place. */
export function isFinishedCall(part: SessionMessagePart | undefined): boolean {
  if (!part || !isToolPart(part) || part.preliminary) return false
  return part.state === 'output-available' || part.state === 'output-error'
}

const CUT_OFF_TOOL_CALL_ERROR_TEXT = 'The reply ended before this call was complete, so it never ran.'
export const INTERRUPTED_TOOL_CALL_ERROR_TEXT =
  'The app closed while this call was under way. What it did until then may stand; check before running it again.'

/** What the records keep of a part that a turn still held when it ended, if anything. */
export function asCutOff(part: SessionMessagePart, now: Date): SessionMessagePart | undefined {
  if (isToolPart(part)) {
    // An output offered before the final one is nothing by itself: its call stays as last written.
    return part.state === 'input-streaming' ? failedCall(part, CUT_OFF_TOOL_CALL_ERROR_TEXT, now) : undefined
  }
  if (part.type !== 'text' && part.type !== 'reasoning') return part
  const text = part.text.trimEnd()
  return text ? { ...part, text, state: 'done', metadata: { ...part.metadata, endedAt: now } } : undefined
}

/** A call that will never answer. */
export function failedCall(part: SessionMessagePart, errorText: string, now: Date): SessionMessagePart {
  return SessionMessagePart.coerce({ ...part, state: 'output-error', errorText, metadata: { ...part.metadata, endedAt: now } })
}
