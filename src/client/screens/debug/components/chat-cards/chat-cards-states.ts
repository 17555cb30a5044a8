/**
 * Holds the tabs and states of the chat cards page as plain data. The id types come from the label
 * maps, so a new label makes the compiler ask for matching sample data in the tabs.
 */
export const chatCardsTabs = [
  { id: 'failures', label: 'Failed replies' },
  { id: 'permissions', label: 'Permissions' },
] as const

const FAILURES = {
  'rate-limit': 'Too many requests',
  'usage-limit': 'The plan is used up',
  'signed-out': 'Signed out of the account',
  'key-refused': 'The key is refused',
  unreachable: 'The provider can’t be reached',
  declined: 'The request was declined',
  'timed-out': 'Timed out',
  'disk-full': 'The disk is full',
  'unknown-failure': 'Nobody knows why',
} as const
export type FailureId = keyof typeof FAILURES

const PERMISSIONS = {
  'ask-folder': 'A folder',
  'ask-app': 'An app',
  'ask-page': 'Something to do on a page',
  'mac-asking': 'macOS asks',
  'mac-refused': 'macOS refused',
  'windows-blocked': 'Windows blocks it',
  'ask-again': 'Asked again after the computer was away',
  'ask-failed': 'The answer could not be carried out',
  'ask-elsewhere': 'Asked on another computer',
  'answered-from-here': 'Answered from here for another computer',
} as const
export type PermissionId = keyof typeof PERMISSIONS

/**
 * Object.keys returns plain strings, hence the cast. Entries keep the order of the map: the first
 * failure becomes id 'rate-limit', label 'Too many requests', tab 'failures'.
 */
const listed = <Id extends string>(labels: Readonly<Record<Id, string>>, tab: string) =>
  (Object.keys(labels) as Id[]).map((id) => ({ id, label: labels[id], tab }))

export const failureStates = listed<FailureId>(FAILURES, 'failures')
export const permissionStates = listed<PermissionId>(PERMISSIONS, 'permissions')
/**
 * Nine failures come first, then ten permissions.
 */
export const chatCardsStates = [...failureStates, ...permissionStates]
