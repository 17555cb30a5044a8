import { findById } from '../../ids/id-order.ts'
import type { MessageId, PartId, SessionId } from '../../ids/store-id.ts'
import { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import type { FoldedSession } from '../fold/folded-chat.ts'
import { isArriving } from '../format/arriving-parts.ts'

export type PartIds = { sessionId: SessionId; messageId: MessageId; partId: PartId }

/** The part as it is in the records on disk. */
export function foldedPart(session: FoldedSession | undefined, { messageId, partId }: Omit<PartIds, 'sessionId'>) {
  return session && findById(session.messages, messageId)?.parts.find(({ metadata }) => metadata.id === partId)
}

/** Like `foldedPart`, for callers that don't know the part's message. Slower, because it searches all messages. */
export function partAnywhere(session: FoldedSession | undefined, partId: PartId) {
  const message = session?.messages.findLast(({ parts }) => parts.some(({ metadata }) => metadata.id === partId))
  return message?.parts.find(({ metadata }) => metadata.id === partId)
}

/** Whether a call has finished. Nothing that arrives late may replace it then. */
export function isFinishedCall(part: SessionMessagePart | undefined): boolean {
  if (!part || !isToolPart(part) || part.preliminary) return false
  return part.state === 'output-available' || part.state === 'output-error'
}

export const CUT_OFF_TOOL_CALL_ERROR_TEXT = 'The reply ended before this call was complete, so it never ran.'
export const INTERRUPTED_TOOL_CALL_ERROR_TEXT =
  'The app closed while this call was under way. What it did until then may stand; check before running it again.'

/** The form in which to save a part that was unfinished when its turn ended. Undefined if it isn't worth keeping. */
export function asCutOff(part: SessionMessagePart, now: Date): SessionMessagePart | undefined {
  if (!isArriving(part)) return part
  if (isToolPart(part)) {
    // An interim output isn't saved, so the call stays as it was last written.
    return part.state === 'input-streaming' ? failedCall(part, CUT_OFF_TOOL_CALL_ERROR_TEXT, now) : undefined
  }
  if (part.type !== 'text' && part.type !== 'reasoning') return part
  const text = part.text.trimEnd()
  return text ? { ...part, text, state: 'done', metadata: { ...part.metadata, endedAt: now } } : undefined
}

/** A call that will never return a result. */
export function failedCall(part: SessionMessagePart, errorText: string, now: Date): SessionMessagePart {
  return SessionMessagePart.coerce({ ...part, state: 'output-error', errorText, metadata: { ...part.metadata, endedAt: now } })
}
