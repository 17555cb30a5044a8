import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { OpenSession } from '../../../src/shared/bridge.ts'
import { chatOfHref } from '../../../src/shared/screen-routes.ts'
import { readForWindows } from '../../transcript/transcript-reads.ts'
import { getWorkspaceRun, hasWorkspaceRun } from '../workspaces/run.ts'
import { transcriptReads } from './transcript-reads.ts'

/** Returns the chat at an address with its session, so that a window that opens there needn't ask for it. */
export function openSessionAt(href: string): OpenSession | undefined {
  if (!hasWorkspaceRun() || getWorkspaceRun().kind !== 'started') return undefined
  const named = chatOfHref(href)
  const chatId = named && resolveChat(named)
  const sessionId = chatId && sessionOfChat(chatId)
  return sessionId && { chatId, sessionId }
}

/**
 * Reads the chat that a window is about to open while the browser is still starting. If this fails, the window gets the error when it asks.
 */
export async function preloadChat(href: string): Promise<void> {
  const session = openSessionAt(href)
  if (session) await readForWindows(transcriptReads, session)
}
