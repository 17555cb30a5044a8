import type { NotificationStatus } from './permission.ts'

/** When the person wants to hear that a chat came to rest. */
export const NOTIFICATION_MODES = { unfocused: 'When the app is in the background', always: 'Always', never: 'Never' } as const
export type NotificationMode = keyof typeof NOTIFICATION_MODES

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
