import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatOfHref } from '../../../src/shared/screen-routes.ts'
import { readForWindows } from '../../transcript/transcript-reads.ts'
import { transcriptReads } from './transcript-reads.ts'

/** Reads the chat at an address that a window will open on, while the browser still starts. What fails, the window is told when it asks. */
export async function readChatAhead(href: string): Promise<void> {
  const named = chatOfHref(href)
  const chatId = named && resolveChat(named)
  const sessionId = chatId && sessionOfChat(chatId)
  if (chatId && sessionId) await readForWindows(transcriptReads, { chatId, sessionId })
}
