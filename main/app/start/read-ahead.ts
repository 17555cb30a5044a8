import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { OpenSession } from '../../../src/shared/bridge.ts'
import { chatOfHref } from '../../../src/shared/screen-routes.ts'
import { readForWindows } from '../../transcript/transcript-reads.ts'
import { getWorkspaceRun, hasWorkspaceRun } from '../workspaces/run.ts'
import { transcriptReads } from './transcript-reads.ts'

/** The chat at an address, with its session. A window that opens on it need not ask for that. */
export function sessionAt(href: string): OpenSession | undefined {
  if (!hasWorkspaceRun() || getWorkspaceRun().kind !== 'started') return undefined
  const named = chatOfHref(href)
  const chatId = named && resolveChat(named)
  const sessionId = chatId && sessionOfChat(chatId)
  return sessionId && { chatId, sessionId }
}

/** Reads the chat at an address that a window will open on, while the browser still starts. What fails, the window is told when it asks. */
export async function readChatAhead(href: string): Promise<void> {
  const session = sessionAt(href)
  if (session) await readForWindows(transcriptReads, session)
}
