import type { DeviceId } from '../../ids/device-id.ts'
import type { SessionMessageRecord } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { opensTurn } from '../../transcript/turns/opener.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import type { FoldedSession } from '../fold/folded-chat.ts'
import { failedCall, INTERRUPTED_TOOL_CALL_ERROR_TEXT } from './current-part.ts'

/**
 * Whether the person's last message was never answered, because the app ended before that. False once the chat was marked as read since, so
 * that this is told only once.
 */
export function isLeftUnanswered({ messages, settings, stopped, writtenBy }: FoldedSession, device: DeviceId): boolean {
  const last = messages.findLast((message) => message.role === 'assistant' || opensTurn(message))
  if (last?.role !== 'user' || writtenBy.get(last.id) !== device) return false
  const after = Math.max(settings.unread?.at.getTime() ?? 0, stopped?.at.getTime() ?? 0)
  return after < last.metadata.createdAt.getTime()
}

type CutOff = { parts: SessionMessagePart[]; messages?: SessionMessageRecord[] }

/**
 * Closes the newest reply that this device left unfinished in a session. Undefined if there is none. Replies and calls of other devices are
 * left alone, because those may still be working.
 */
export function cutOffIn({ messages, writtenBy }: FoldedSession, device: DeviceId, now: Date): CutOff | undefined {
  const reply = messages.findLast(({ id, role }) => role === 'assistant' && writtenBy.get(id) === device)
  if (!reply) return undefined
  const isOpen = (part: SessionMessagePart) =>
    isToolPart(part) && (part.state === 'input-available' || part.state === 'input-streaming') && writtenBy.get(part.metadata.id) === device
  const parts = reply.parts.filter(isOpen).map((part) => failedCall(part, INTERRUPTED_TOOL_CALL_ERROR_TEXT, now))
  const { parts: _, ...message } = reply
  if (message.metadata.finishedAt) return parts.length ? { parts } : undefined
  const error = { kind: 'aborted' as const, message: 'Aborted', reason: 'unknown' }
  return { parts, messages: [{ ...message, metadata: { ...message.metadata, error, finishedAt: now, finishReason: 'aborted' } }] }
}
