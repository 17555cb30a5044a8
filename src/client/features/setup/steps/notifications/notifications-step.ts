/** `off`: the person refused. `blocked`: the system did, without asking anyone. `sent`: the test notification waits for a click. */
export type NotificationsState = 'ask' | 'asking' | 'sent' | 'allowed' | 'off' | 'blocked'
export type NotificationsEvent = { type: 'allow' | 'clicked' | 'turnedOn' } | { type: 'answered'; granted: boolean; blocked: boolean }

/** Events that don't apply to a state leave it unchanged. */
export function notificationsStep(state: NotificationsState, event: NotificationsEvent): NotificationsState {
  switch (event.type) {
    case 'allow':
      return state === 'ask' ? 'asking' : state
    case 'answered':
      if (state !== 'asking') return state
      return event.granted ? 'sent' : event.blocked ? 'blocked' : 'off'
    case 'clicked':
      return state === 'sent' ? 'allowed' : state
    case 'turnedOn':
      return state === 'off' || state === 'blocked' ? 'allowed' : state
  }
}
