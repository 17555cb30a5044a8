import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ChatRecords } from '@tesselwick/workspace/lib/records/write/chat-records.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { NotePart } from '../../base/turns/session-notes.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import type { AskWakes } from './services.ts'

export const noActor = {} as WorkspaceActorRef

export function messageWith(sessionId: SessionId, role: SessionMessage['role'], parts: object[]): SessionMessage {
  const id = StoreId.newMessageId()
  const createdAt = new Date()
  const metadata = () => ({ createdAt, id: StoreId.newPartId(), messageId: id, sessionId })
  return {
    id,
    role,
    metadata: { createdAt, sessionId },
    parts: parts.map((part) => ({ metadata: metadata(), ...part }) as SessionMessagePart),
  }
}

/** Wakes that write their notes into the chat like the agent's, but only report the turns that they would start. */
export function recordedWakes(records: ChatRecords, onTurn: (note: NotePart) => void): AskWakes {
  const saveNote = (chatId: ChatId, sessionId: SessionId, part: NotePart) =>
    records.appendMessageWithParts(chatId, messageWith(sessionId, 'user', [part]))
  return {
    async enqueueWake({ chatId, part, sessionId }) {
      await saveNote(chatId, sessionId, part)
      onTurn(part)
    },
    saveNote,
    async wakeChatForApp(events, _, chatId, { ask, quiet, signIns }) {
      const { chat } = await records.read(chatId)
      const data = { apps: {}, events, ...(ask && { ask }), ...(signIns && { signIns }) }
      await saveNote(chatId, chat.sessions[0].id, { type: 'data-appEvent', data })
      if (!quiet) onTurn({ type: 'data-appEvent', data })
    },
    workingNow: () => false,
  }
}

/** Returns the notes about an ask's answer. */
export async function notesOf(records: ChatRecords, chatId: ChatId): Promise<SessionMessagePart[]> {
  const { chat } = await records.read(chatId)
  return chat.sessions.flatMap(({ messages }) =>
    messages.flatMap(({ parts }) => parts.filter(({ type }) => /^data-(?:permissionAnswer|questionAnswer|appEvent)$/.test(type))),
  )
}
