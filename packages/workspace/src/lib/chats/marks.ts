import type { ChatId } from '../ids/folder-name.ts'
import { inTurn } from '../files/turns.ts'
import { settingsBetween, type SessionRow } from '../records/write/session-row.ts'
import { sessionOfChat } from './chat-index.ts'
import { ChatReads } from './chat-reads.ts'
import { ChatWrites } from './chat-writes.ts'

/**
 * Changes the person's settings of a chat, such as its star or title. `mark` gets the current row and returns the changed one. Calls for
 * the same chat run one after the other. Returns whether the change was written to disk.
 */
export function saveMark(chatId: ChatId, mark: (row: SessionRow) => SessionRow): Promise<boolean> {
  return inTurn(`mark ${chatId}`, async () => {
    const sessionId = sessionOfChat(chatId)
    if (!sessionId) return false
    const read = await ChatReads.session({ chatId, sessionId })
    if (!read.ok) return false
    // Write only the changed settings. Writing the whole row would undo changes that others have made in the meantime.
    const changes = settingsBetween(read.value, mark(read.value))
    const written = await Promise.all(changes.map((change) => ChatWrites.setting(chatId, sessionId, change)))
    return written.every(({ ok }) => ok)
  })
}

/** Records that the person stopped the chat's turn. `asked` is the time at which they did so. */
export async function markChatStopped(chatId: ChatId, asked: Date): Promise<boolean> {
  const sessionId = sessionOfChat(chatId)
  return sessionId !== undefined && (await ChatWrites.stopped(chatId, sessionId, 'person', asked)).ok
}

/** Changes the chat's model, given by its address. Returns whether the change was written to disk. */
export async function setChatModel(chatId: ChatId, modelURI: string): Promise<boolean> {
  const sessionId = sessionOfChat(chatId)
  return sessionId !== undefined && (await ChatWrites.setting(chatId, sessionId, { field: 'model', value: modelURI })).ok
}
