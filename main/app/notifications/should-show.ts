import type { NotificationStatus } from './permission.ts'

export function shouldShowAgentCompletionNotification(given: {
  /** A click could show the chat. */
  canRevealChat: boolean
  isAppWindowFocused: boolean
  isSupported: boolean
  mode: string | undefined
  /** `unknown` where the system did not tell; it shows them then. */
  systemStatus: NotificationStatus | 'unknown'
}): boolean {
  const { canRevealChat, isAppWindowFocused, isSupported, mode = 'unfocused', systemStatus } = given
  if (!canRevealChat || !isSupported || systemStatus === 'denied' || systemStatus === 'not-asked') return false
  return mode === 'always' || (mode !== 'never' && !isAppWindowFocused)
}
