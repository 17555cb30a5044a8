import { handoffNotesFile } from '../files/handoff-notes-file.ts'
import { chatDir } from '../files/open-places.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { sessionOfChat } from './chat-index.ts'

/** The file with a session's notes. Each task has its own, because tasks that shared the chat's file would overwrite each other's notes. */
export const handoffNotesOf = (chatId: ChatId, sessionId?: SessionId): string =>
  handoffNotesFile(chatDir(chatId), sessionId && isTask(chatId, sessionId) ? sessionId : undefined)

function isTask(chatId: ChatId, sessionId: SessionId): boolean {
  try {
    const own = sessionOfChat(chatId)
    return own !== undefined && own !== sessionId
  } catch {
    // The workspace's chats haven't been read yet, so none of them can have a running task.
    return false
  }
}
