/**
 * All shortcuts of the app. Menus, tooltips, the shortcut guide and the window's raw
 * key events use this table, so that what the app says is also what works.
 */
type Accelerator = string | { mac: string; other: string }

export type Shortcut = {
  label: string
  /** The heading under which the guide lists it. */
  group: 'Chats' | 'Tabs' | 'View' | 'Find' | 'Files' | 'App' | 'Developer'
  accelerator: Accelerator
  /** Other keys that do the same and are written nowhere. */
  also?: Accelerator[]
  /** Windows closes apps by Alt+F4: the menu row stands there without a chord. */
  noChordOnWindows?: boolean
}

const tabShortcut = (number: number): Shortcut => ({ label: `Tab ${number}`, group: 'Tabs', accelerator: `CmdOrCtrl+${number}` })

// Off macOS no chord holds Ctrl and Alt alone: together they are AltGr, which types letters on many layouts.
export const WINDOW_SHORTCUTS = {
  newChat: { label: 'New Chat', group: 'Chats', accelerator: 'CmdOrCtrl+Shift+O' },
  commandMenu: { label: 'Search Everything', group: 'Chats', accelerator: 'CmdOrCtrl+K' },
  stopReply: { label: 'Stop the Reply', group: 'Chats', accelerator: 'CmdOrCtrl+Shift+X' },

  newTab: { label: 'New Tab', group: 'Tabs', accelerator: 'CmdOrCtrl+T' },
  closeTab: { label: 'Close Tab', group: 'Tabs', accelerator: 'CmdOrCtrl+W' },
  reopenTab: { label: 'Reopen Closed Tab', group: 'Tabs', accelerator: 'CmdOrCtrl+Shift+T' },
  nextTab: { label: 'Next Tab', group: 'Tabs', accelerator: 'Ctrl+Tab' },
  previousTab: { label: 'Previous Tab', group: 'Tabs', accelerator: 'Ctrl+Shift+Tab' },
  tab1: tabShortcut(1),
  tab2: tabShortcut(2),
  tab3: tabShortcut(3),
  tab4: tabShortcut(4),
  tab5: tabShortcut(5),
  tab6: tabShortcut(6),
  tab7: tabShortcut(7),
  tab8: tabShortcut(8),
  lastTab: { label: 'Last Tab', group: 'Tabs', accelerator: 'CmdOrCtrl+9' },
  newWindow: { label: 'New Window', group: 'Tabs', accelerator: 'CmdOrCtrl+N' },

  back: { label: 'Back', group: 'View', accelerator: { mac: 'CmdOrCtrl+[', other: 'Alt+Left' } },
  forward: { label: 'Forward', group: 'View', accelerator: { mac: 'CmdOrCtrl+]', other: 'Alt+Right' } },
  nextArea: { label: 'Next Area of the Window', group: 'View', accelerator: 'F6' },
  previousArea: { label: 'Previous Area of the Window', group: 'View', accelerator: 'Shift+F6' },
  toggleInbox: { label: 'Show or Hide the Inbox', group: 'View', accelerator: 'CmdOrCtrl+Shift+L' },
  search: { label: 'Search Chats', group: 'Chats', accelerator: 'CmdOrCtrl+L' },
  reloadPage: { label: 'Reload Page', group: 'View', accelerator: 'CmdOrCtrl+R' },
  printPage: { label: 'Print…', group: 'View', accelerator: 'CmdOrCtrl+P' },
  editPage: { label: 'Edit Page', group: 'View', accelerator: 'CmdOrCtrl+E' },

  find: { label: 'Find', group: 'Find', accelerator: 'CmdOrCtrl+F' },
  findNext: { label: 'Find Next', group: 'Find', accelerator: 'CmdOrCtrl+G' },
  findPrevious: { label: 'Find Previous', group: 'Find', accelerator: 'CmdOrCtrl+Shift+G' },

  fileSource: { label: 'Show or Hide the Source', group: 'Files', accelerator: 'CmdOrCtrl+U' },
  fileInfo: { label: 'File Information', group: 'Files', accelerator: { mac: 'CmdOrCtrl+I', other: 'Alt+Enter' } },

  settings: { label: 'Settings…', group: 'App', accelerator: 'CmdOrCtrl+,' },
  // Ctrl+Y is "redo" off macOS, and Ctrl+H shows hidden files on Linux.
  showActivity: { label: 'Show Activity', group: 'App', accelerator: { mac: 'CmdOrCtrl+Y', other: 'CmdOrCtrl+Shift+H' } },

  reloadApp: { label: 'Reload App', group: 'Developer', accelerator: 'CmdOrCtrl+Shift+R' },
  captureWindow: { label: 'Capture Window', group: 'Developer', accelerator: 'CmdOrCtrl+Shift+S' },
  themeLight: { label: 'Light Theme', group: 'Developer', accelerator: 'CmdOrCtrl+Alt+Shift+1' },
  themeDark: { label: 'Dark Theme', group: 'Developer', accelerator: 'CmdOrCtrl+Alt+Shift+2' },
  themeSystem: { label: 'System Theme', group: 'Developer', accelerator: 'CmdOrCtrl+Alt+Shift+3' },
} as const satisfies Record<string, Shortcut>
export type WindowShortcutId = keyof typeof WINDOW_SHORTCUTS

/** What every window's menu offers. */
export const WINDOW_MENU_SHORTCUTS = {
  quit: { label: 'Quit', group: 'App', accelerator: 'CmdOrCtrl+Q', noChordOnWindows: true },
  actualSize: { label: 'Actual Size', group: 'View', accelerator: 'CmdOrCtrl+0' },
  zoomIn: {
    label: 'Zoom In',
    group: 'View',
    accelerator: { mac: 'CmdOrCtrl+Plus', other: 'CmdOrCtrl+=' },
    also: [{ mac: 'CmdOrCtrl+=', other: 'CmdOrCtrl+Plus' }, 'CmdOrCtrl+numadd'],
  },
  zoomOut: { label: 'Zoom Out', group: 'View', accelerator: 'CmdOrCtrl+-', also: ['CmdOrCtrl+numsub'] },
  toggleFullScreen: { label: 'Toggle Full Screen', group: 'View', accelerator: { mac: 'Ctrl+Cmd+F', other: 'F11' } },
} as const satisfies Record<string, Shortcut>

/** Where a page of the web is meant, the chord of the search leads to its address instead, and off macOS a second one does. */
export const ADDRESS_SHORTCUT = { label: 'Address of a Web Page', group: 'View', accelerator: 'Alt+D' } as const satisfies Shortcut

/** Opens the guide when pressed by itself outside a field. */
export const SHORTCUT_GUIDE = { label: 'Keyboard Shortcuts', accelerator: '?' } as const

/** Says something about what is selected in a file. The surface with the selection hears it, not the window. */
export const ASK_SHORTCUT = { label: 'Ask about the Selection', accelerator: 'CmdOrCtrl+Shift+A' } as const

/** Chords that a code editor with the keyboard takes for itself first. */
export const CODE_EDITOR_SHORTCUTS: ReadonlySet<string> = new Set<WindowShortcutId>(['back', 'forward', 'find', 'findNext', 'findPrevious'])

/** An accelerator as one system writes it. */
export function resolveAccelerator(accelerator: Accelerator, isMac: boolean): string {
  return typeof accelerator === 'string' ? accelerator : isMac ? accelerator.mac : accelerator.other
}
