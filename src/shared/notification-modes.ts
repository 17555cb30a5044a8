/** When the person wants to be notified that a chat has finished, with the labels from which they choose. */
export const NOTIFICATION_MODES = { unfocused: 'When I’m elsewhere', always: 'Always', never: 'Never' } as const
