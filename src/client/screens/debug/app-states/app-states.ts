/** The states to which the page can switch the whole app. */
export const appStates = [
  { id: 'crash-window', label: 'Crash the window' },
  { id: 'window-controls', label: 'Window controls' },
  { id: 'log-in', label: 'Log in' },
  { id: 'settings', label: 'Settings' },
  { id: 'shortcut-guide', label: 'Shortcut guide' },
] as const
