/** What the whole app can be put into from its page. */
export const appStates = [
  { id: 'crash-window', label: 'Crash the window' },
  { id: 'window-controls', label: 'Window controls' },
  { id: 'log-in', label: 'Log in' },
  { id: 'settings', label: 'Settings' },
  { id: 'shortcut-guide', label: 'Shortcut guide' },
] as const
