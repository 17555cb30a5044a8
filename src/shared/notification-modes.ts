/** When the person wants to hear that a chat came to rest, in the words that they choose it by. */
export const NOTIFICATION_MODES = { unfocused: 'When I’m elsewhere', always: 'Always', never: 'Never' } as const
