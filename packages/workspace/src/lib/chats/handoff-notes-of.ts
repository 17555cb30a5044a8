import { handoffNotesFile } from '../files/handoff-notes-file.ts'
import { chatDir } from '../files/open-places.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { sessionOfChat } from './chat-index.ts'

/** Where a session keeps its notes. A task has a file of its own: in the chat's, each would write over the others'. */
export function handoffNotesOf(chatId: ChatId, sessionId?: SessionId): string {
  const own = sessionOfChat(chatId)
  return handoffNotesFile(chatDir(chatId), own && sessionId !== own ? sessionId : undefined)
}
