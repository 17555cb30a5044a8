import type { ChatId } from '../ids/folder-name.ts'
import { inTurn } from '../files/turns.ts'
import { settingsBetween, type SessionRow } from '../records/write/session-row.ts'
import { sessionOfChat } from './chat-index.ts'
import { ChatReads } from './chat-reads.ts'
import { ChatWrites } from './chat-writes.ts'

/**
 * Puts a mark of the person's on a chat, such as a star or another title. `mark` makes the changed row of
 * the present one; marks on one chat build on each other. Answers whether it was written.
 */
export function saveMark(chatId: ChatId, mark: (row: SessionRow) => SessionRow): Promise<boolean> {
  return inTurn(`mark ${chatId}`, async () => {
    const sessionId = sessionOfChat(chatId)
    if (!sessionId) return false
    const read = await ChatReads.session({ chatId, sessionId })
    if (!read.ok) return false
    // Only what the mark changed: a whole row would also write again what others have changed meanwhile.
    const changes = settingsBetween(read.value, mark(read.value))
    const written = await Promise.all(changes.map((change) => ChatWrites.setting(chatId, sessionId, change)))
    return written.every(({ ok }) => ok)
  })
}

/** Notes that the person stopped the chat's turn, at the moment at which they asked for it. */
export async function markChatStopped(chatId: ChatId, asked: Date): Promise<boolean> {
  const sessionId = sessionOfChat(chatId)
  return sessionId !== undefined && (await ChatWrites.stopped(chatId, sessionId, 'person', asked)).ok
}

/** Puts the chat on another model, by its address. Answers whether it was written. */
export async function setChatModel(chatId: ChatId, modelURI: string): Promise<boolean> {
  const sessionId = sessionOfChat(chatId)
  return sessionId !== undefined && (await ChatWrites.setting(chatId, sessionId, { field: 'model', value: modelURI })).ok
}
