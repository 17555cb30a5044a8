import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newMessageIn, newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataPartName } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataPart, SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'

/** A note for a session that isn't part of a message yet. */
export type NotePart = { [Name in DataPartName]: Pick<DataPart<Name>, 'data' | 'type'> }[DataPartName]

/**
 * Writes news into a session as a message of its own, which the agent reads in its next turn, whoever starts it. Readers see it at once.
 * Rejects if it couldn't be written.
 */
export async function saveNote(chatId: ChatId, sessionId: SessionId, part: NotePart): Promise<SessionMessage> {
  const id = newMessageIn(chatId)
  const createdAt = new Date()
  const metadata = { createdAt, id: newPartIn(chatId), messageId: id, sessionId }
  const parts = [{ ...part, metadata } as SessionMessagePart]
  return unwrap(await ChatWrites.saveMessageWithParts({ id, role: 'user', metadata: { createdAt, sessionId }, parts }, chatId))
}
