/**
 * All shortcuts of the app. Menus, tooltips, the shortcut guide and the window's raw key events use this table, so that what the app says
 * is also what works.
 */
type Accelerator = string | { mac: string; other: string }

export type Shortcut = {
  label: string
  /** The section of the guide that lists the shortcut. */
  group: 'Chats' | 'Tabs' | 'View' | 'Find' | 'Files' | 'App' | 'Developer'
  accelerator: Accelerator
  /** Other keys that do the same. They aren't shown anywhere. */
  also?: Accelerator[]
  /** Windows closes apps with Alt+F4, so the menu row shows no shortcut there. */
  noChordOnWindows?: boolean
}

const tabShortcut = (number: number): Shortcut => ({ label: `Tab ${number}`, group: 'Tabs', accelerator: `CmdOrCtrl+${number}` })

// Except on macOS, no shortcut uses Ctrl and Alt alone. Together they are AltGr, which types letters on many layouts.
export const WINDOW_SHORTCUTS = {
  newChat: { label: 'New Chat', group: 'Chats', accelerator: 'CmdOrCtrl+Shift+O' },
  commandMenu: { label: 'Search Chats, Pages, Apps and Settings', group: 'Chats', accelerator: 'CmdOrCtrl+K' },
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
  toggleInbox: { label: 'Show or Hide the Sidebar', group: 'View', accelerator: 'CmdOrCtrl+Shift+L' },
  search: { label: 'Search Chats', group: 'Chats', accelerator: 'CmdOrCtrl+L' },
  reloadPage: { label: 'Reload Page', group: 'View', accelerator: 'CmdOrCtrl+R' },
  printPage: { label: 'Print…', group: 'View', accelerator: 'CmdOrCtrl+P' },
  editPage: { label: 'Edit Page', group: 'View', accelerator: 'CmdOrCtrl+E' },

  find: { label: 'Find', group: 'Find', accelerator: 'CmdOrCtrl+F' },
  findNext: { label: 'Find Next', group: 'Find', accelerator: 'CmdOrCtrl+G' },
  findPrevious: { label: 'Find Previous', group: 'Find', accelerator: 'CmdOrCtrl+Shift+G' },

  fileInfo: { label: 'File Information', group: 'Files', accelerator: { mac: 'CmdOrCtrl+I', other: 'Alt+Enter' } },

  settings: { label: 'Settings…', group: 'App', accelerator: 'CmdOrCtrl+,' },
  // Outside of macOS, Ctrl+Y means "redo". On Linux, Ctrl+H shows hidden files.
  showActivity: { label: 'Show Activity', group: 'App', accelerator: { mac: 'CmdOrCtrl+Y', other: 'CmdOrCtrl+Shift+H' } },

  reloadApp: { label: 'Reload App', group: 'Developer', accelerator: 'CmdOrCtrl+Shift+R' },
  captureWindow: { label: 'Capture Window', group: 'Developer', accelerator: 'CmdOrCtrl+Shift+S' },
  themeLight: { label: 'Light Theme', group: 'Developer', accelerator: 'CmdOrCtrl+Alt+Shift+1' },
  themeDark: { label: 'Dark Theme', group: 'Developer', accelerator: 'CmdOrCtrl+Alt+Shift+2' },
  themeSystem: { label: 'System Theme', group: 'Developer', accelerator: 'CmdOrCtrl+Alt+Shift+3' },
} as const satisfies Record<string, Shortcut>
export type WindowShortcutId = keyof typeof WINDOW_SHORTCUTS

/** Shortcuts in the menu of every window. */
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

/**
 * Underlines in word processors. There is no such formatting here, so it does nothing wherever somebody writes. The browser would show the
 * window's source.
 */
export const UNDERLINES = 'CmdOrCtrl+U'

/**
 * The browser's own keys that work in the app's windows, by what they do here. Pages get them first. Left to the browser, they would load the
 * whole window anew, close it or open the browser's windows.
 */
export const BROWSER_KEYS = {
  back: ['BrowserBack'],
  forward: ['BrowserForward'],
  reloadPage: ['F5', 'Ctrl+F5', 'Shift+F5', 'BrowserRefresh'],
  findNext: ['F3'],
  findPrevious: ['Shift+F3'],
  previousTab: ['Ctrl+PageUp'],
  nextTab: ['Ctrl+PageDown'],
  closeTab: ['Ctrl+F4'],
  closeWindow: ['CmdOrCtrl+Shift+W'],
  showMenu: ['Alt+E', 'Alt+F'],
  nothing: [
    'F1',
    'F7',
    'F12',
    'Shift+Escape',
    UNDERLINES,
    'CmdOrCtrl+Shift+C',
    'CmdOrCtrl+Shift+N',
    'CmdOrCtrl+Shift+P',
    { mac: 'Cmd+Shift+Backspace', other: 'Ctrl+Shift+Delete' },
    { mac: 'Cmd+Alt+I', other: 'Ctrl+Shift+I' },
    { mac: 'Cmd+Alt+J', other: 'Ctrl+Shift+J' },
  ],
} as const satisfies Record<string, readonly Accelerator[]>

/** While a web page is open, the search shortcut leads to its address instead. Except on macOS, this one does so, too. */
export const ADDRESS_SHORTCUT = { label: 'Address of a Web Page', group: 'View', accelerator: 'Alt+D' } as const satisfies Shortcut

/** Opens the guide when pressed alone outside of a text field. */
export const SHORTCUT_GUIDE = { label: 'Keyboard Shortcuts', accelerator: '?' } as const

/** Asks about the selection in a file. The surface with the selection handles it, not the window. */
export const ASK_SHORTCUT = { label: 'Ask about the Selection', accelerator: 'CmdOrCtrl+Shift+A' } as const

/** Shortcuts that a focused code editor handles first. */
export const CODE_EDITOR_SHORTCUTS: ReadonlySet<string> = new Set<WindowShortcutId>(['back', 'forward', 'find', 'findNext', 'findPrevious'])

/** Returns an accelerator for one system. */
export function resolveAccelerator(accelerator: Accelerator, isMac: boolean): string {
  return typeof accelerator === 'string' ? accelerator : isMac ? accelerator.mac : accelerator.other
}
