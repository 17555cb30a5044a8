import { handoffNotesFile } from '../files/handoff-notes-file.ts'
import { chatDir } from '../files/open-places.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { sessionOfChat } from './chat-index.ts'

/** Where a session keeps its notes. A task has a file of its own: in the chat's, each would write over the others'. */
export const handoffNotesOf = (chatId: ChatId, sessionId?: SessionId): string =>
  handoffNotesFile(chatDir(chatId), sessionId && isTask(chatId, sessionId) ? sessionId : undefined)

function isTask(chatId: ChatId, sessionId: SessionId): boolean {
  try {
    const own = sessionOfChat(chatId)
    return own !== undefined && own !== sessionId
  } catch {
    // The workspace's chats were not read yet, so that none of them has a task at work.
    return false
  }
}
