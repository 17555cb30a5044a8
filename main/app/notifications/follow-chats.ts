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
    revealChat(chatId) {
      const windows = getAppWindows()
      const comeForward = () => void windows.comeForward().catch(captureFor('notifications'))
      return windows.showFromOutside([{ type: 'openScreen', href: chatHref(chatId) }], comeForward)
    },
    system: () => getDesktop().capabilities.system,
  })
