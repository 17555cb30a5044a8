import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { lastTurnsOf } from '@tesselwick/workspace/lib/transcript/feed.ts'
import { APP_TABS_KEY, WINDOW_KEPT_FILE, type KeptState } from '../../../src/shared/kept-files.ts'
import { TabsModelSchema } from '../../../src/shared/kept-tabs.ts'
import { chatOfHref } from '../../../src/shared/screen-routes.ts'
import { readForWindows } from '../../transcript/transcript-reads.ts'
import { transcriptReads } from './transcript-reads.ts'

/** Reads the chat that a window will open on while its page is still loading. What can't be read, the window is told when it asks. */
export async function readChatAhead(kept: KeptState | undefined): Promise<void> {
  const strip = TabsModelSchema.safeParse(kept?.[WINDOW_KEPT_FILE]?.[APP_TABS_KEY]).data
  const named = chatOfHref(strip?.tabs.find(({ id }) => id === strip.selectedId)?.pathname ?? '')
  const chatId = named && resolveChat(named)
  const sessionId = chatId && sessionOfChat(chatId)
  if (!chatId || !sessionId) return
  const read = await readForWindows(transcriptReads, { chatId, sessionId })
  if (read.ok) lastTurnsOf(read.value.messages)
}
