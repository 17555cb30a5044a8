import { isGnomeOnWayland } from '@tesselwick/desktop/system/running-desktop.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { chatHref } from '../../../src/shared/screen-routes.ts'
import { getDesktop } from '../desktop.ts'
import { getAppWindows, hasAppWindows } from '../windows/current-windows.ts'
import { getWorkspacePreferences } from '../workspaces/preferences.ts'
import { startAgentCompletionNotifications } from './completion-notifications.ts'

/** Notifies of chats that come to rest, and shows a chat when its notification is clicked. */
export const followChats = (): (() => void) =>
  startAgentCompletionNotifications({
    canRevealChat: () => hasAppWindows() && (process.platform === 'darwin' || getAppWindows().list().length > 0),
    isAppInFront: () => getAppWindows().focused() !== undefined,
    mode: () => getWorkspacePreferences().get('agentCompletionNotifications'),
    revealChat: (chatId) => revealChat(chatId),
    system: () => getDesktop().capabilities.system,
  })

export async function revealChat(chatId: ChatId, environment: Record<string, string | undefined> = process.env): Promise<void> {
  const windows = getAppWindows()
  const chat = { type: 'openScreen', href: chatHref(chatId) } as const
  // GNOME has brought the window forward that was used last, and no other one can come there, even if it has a tab with the chat.
  if (isGnomeOnWayland(environment) && windows.focused()) return windows.ask(chat)
  const comeForward = () => void windows.comeForward().catch(captureFor('notifications'))
  return windows.showFromOutside([chat], comeForward)
}
