import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { SYNTHETIC_MODEL_ID, type SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { NotePart } from '../../agent-tools/asks/neighbours.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { failureOf } from '../step/request-failure.ts'

/**
 * Writes news into a session as a message of its own, which the agent reads in its next turn, however that
 * begins. Every reader has it from the moment of the call; rejects when it could not be kept.
 */
export async function saveNote(chatId: ChatId, sessionId: SessionId, part: NotePart): Promise<SessionMessage> {
  const id = StoreId.newMessageId()
  const createdAt = new Date()
  const metadata = { createdAt, id: StoreId.newPartId(), messageId: id, sessionId }
  const parts = [{ ...part, metadata } as SessionMessagePart]
  return unwrap(await ChatWrites.saveMessageWithParts({ id, role: 'user', metadata: { createdAt, sessionId }, parts }, chatId))
}

const capture = captureFor('wakes')

/** Says in the transcript why nothing answered, with the offer to try again. */
export async function saveFailedTurn(chatId: ChatId, sessionId: SessionId, error: unknown): Promise<void> {
  const now = new Date()
  const failure = failureOf(error).error
  const metadata = {
    createdAt: now,
    error: failure.kind === 'api-key' ? failure : { ...failure, kind: 'unknown' as const },
    finishedAt: now,
    finishReason: 'error',
    modelId: SYNTHETIC_MODEL_ID,
    providerId: 'system',
    sessionId,
    synthetic: true,
  }
  const saved = await ChatWrites.saveMessageWithParts({ id: StoreId.newMessageId(), role: 'assistant', metadata, parts: [] }, chatId)
  if (!saved.ok) capture(saved.error, { chatId, sessionId })
}
