/*
 * Builds the complete menu of a window as plain data from a snapshot of the state and a set of
 * callbacks. The window's kind decides the basic menus, developer mode adds one more, and then the
 * app's own rows go where the system expects them. Cleaning up separators comes last, so the
 * builders may leave optional rows out without caring about the gaps. Nothing is kept between
 * calls, so a changed state shows only in a newly built menu.
 */
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { EDIT_ACTIONS, type EditAction } from '../../../src/shared/menus.ts'
import type { OperatingSystem } from '../../../src/shared/os-conventions.ts'
import type { WindowMenuShortcutId } from '../../../src/shared/window-chords.ts'
import {
  resolveAccelerator,
  SHORTCUT_GUIDE,
  WINDOW_MENU_SHORTCUTS,
  WINDOW_SHORTCUTS,
  type Shortcut,
  type WindowShortcutId,
} from '../../../src/shared/shortcuts.ts'
import type { WindowCommand } from '../../../src/shared/window-commands.ts'
import type { RunChord } from './run-chords.ts'
import { SEPARATOR, type MenuTemplate, withoutGaps } from './template.ts'

type UpdateAction = 'check' | 'install'

/** Everything on which the app's menus depend, read when a menu opens. */
export type MenuState = {
  os: OperatingSystem
  /** False while the window shows setup instead of the app. */
  isAppWindow: boolean
  isDeveloperMode: boolean
  /** What there is to do about updates. Nothing in a version that doesn't update itself. */
  update?: UpdateAction
  /**
   * If false, the row stays visible but disabled, unlike the optional rows for updates or the
   * website, which disappear. The same holds for `canReopen`.
   */
  canMerge: boolean
  canReopen: boolean
  /** Whether this version can send feedback. Otherwise the person saves it as a file. */
  sendsFeedback: boolean
  /** Whether the app's makers have a website. */
  hasWebsite: boolean
}

/**
 * What the rows do when chosen. `mergeAll` and `reopenWindow` serve directly as click handlers, so
 * they are called with the window even though their types don't mention it.
 */
export type MenuActions = {
  run: RunChord
  command: (window: AppWindow, command: WindowCommand) => void
  mergeAll: () => unknown
  reopenWindow: () => unknown
  triggerUpdate: (what: UpdateAction) => void
  openSupport: () => unknown
  leaveDeveloperMode: () => void
}

/** On Windows and Linux, Alt and one of these keys opens the menu. */
const ACCESS_KEYS: Readonly<Record<string, string>> = {
  Developer: '&Developer',
  Edit: '&Edit',
  File: '&File',
  Help: '&Help',
  View: '&View',
  Window: '&Window',
}

/**
 * Keyed by every `EditAction`, so a new action without a label and key here fails to compile. The
 * order of the rows comes from `EDIT_ACTIONS`, not from this table.
 */
const EDIT_ROWS: Record<EditAction, { label: string; accelerator: string }> = {
  undo: { label: 'Undo', accelerator: 'CmdOrCtrl+Z' },
  redo: { label: 'Redo', accelerator: 'CmdOrCtrl+Shift+Z' },
  cut: { label: 'Cut', accelerator: 'CmdOrCtrl+X' },
  copy: { label: 'Copy', accelerator: 'CmdOrCtrl+C' },
  paste: { label: 'Paste', accelerator: 'CmdOrCtrl+V' },
  selectAll: { label: 'Select All', accelerator: 'CmdOrCtrl+A' },
}

/** Returns the whole menu of a window, in its current state. */
export function createApplicationMenu(state: MenuState, actions: MenuActions): MenuTemplate[] {
  const { os, isDeveloperMode } = state
  const menus = state.isAppWindow ? createAppWindowMenu(state, actions) : createOtherWindowMenu(state, actions)
  // Has to happen before `withAppMenu`, which gives each menu its access key on Windows and Linux;
  // a menu added later would have none.
  if (isDeveloperMode) menus.push(createDevToolsMenu(state, actions))
  // `withoutGaps` must be outermost, because `withAppMenu` adds separators too. Without an update
  // row, for example, Help would get two in a row.
  return withoutGaps(withAppMenu(menus, os, appRows(state, actions)))
}

function createAppWindowMenu(state: MenuState, actions: MenuActions): MenuTemplate[] {
  const row = shortcutRows(state.os, actions.run)
  const { canMerge, canReopen } = state
  return [
    {
      label: 'File',
      submenu: [
        row('newChat', 'square.and.pencil'),
        row('newTab', 'plus'),
        row('newWindow', 'macwindow.badge.plus'),
        SEPARATOR,
        row('reopenTab'),
        { label: 'Reopen Closed Window', isDisabled: !canReopen, click: actions.reopenWindow },
        SEPARATOR,
        row('printPage', 'printer'),
        row('closeTab', 'xmark'),
      ],
    },
    {
      label: 'Edit',
      submenu: [...editRows(), SEPARATOR, row('find', 'magnifyingglass'), row('findNext'), row('findPrevious'), SEPARATOR, row('editPage')],
    },
    {
      label: 'View',
      submenu: [
        row('back', 'chevron.left'),
        row('forward', 'chevron.right'),
        row('reloadPage', 'arrow.clockwise'),
        SEPARATOR,
        { ...row('search'), click: (window) => actions.command(window, { type: 'searchChats' }) },
        row('commandMenu'),
        row('toggleInbox', 'sidebar.left'),
        row('showActivity'),
        SEPARATOR,
        ...zoomRows(row),
        SEPARATOR,
        row('toggleFullScreen'),
      ],
    },
    ...createWindowMenu(state.os, [
      row('nextTab'),
      row('previousTab'),
      SEPARATOR,
      { label: 'Merge All Windows', isDisabled: !canMerge, click: actions.mergeAll },
    ]),
    createHelpMenu(state, actions, {
      // Both lead to screens of the app. The menu for other windows passes an empty object
      // instead, which leaves these two rows out.
      reportProblem: (window) => actions.command(window, { type: 'reportProblem' }),
      shortcutGuide: (window) => actions.command(window, { type: 'shortcutGuide' }),
    }),
  ]
}

/** For a window that doesn't show the app and so has no tabs. */
function createOtherWindowMenu(state: MenuState, actions: MenuActions): MenuTemplate[] {
  const row = shortcutRows(state.os, actions.run)
  // Close Window and Reload don't come from the shared table of shortcuts: the first states its
  // own key but still runs a chord, the second calls the window directly and shows no key.
  return [
    {
      label: 'File',
      submenu: [{ label: 'Close Window', accelerator: 'CmdOrCtrl+W', click: (window) => actions.run('closeWindow', window) }],
    },
    { label: 'Edit', submenu: editRows() },
    {
      label: 'View',
      submenu: [{ label: 'Reload', click: (window) => window.reload() }, SEPARATOR, ...zoomRows(row), SEPARATOR, row('toggleFullScreen')],
    },
    ...createWindowMenu(state.os, []),
    createHelpMenu(state, actions, {}),
  ]
}

/** Creates menu rows for chords, with names and keys from the shared table. */
function shortcutRows(os: OperatingSystem, run: RunChord) {
  return (id: WindowShortcutId | WindowMenuShortcutId, symbol?: string): MenuTemplate => {
    // Both tables are merged before the lookup, so an id found in both would take its entry from
    // the second.
    const { label, accelerator, noChordOnWindows }: Shortcut = { ...WINDOW_SHORTCUTS, ...WINDOW_MENU_SHORTCUTS }[id]
    // A chord can be missing on Windows alone, as for Quit. The row remains and can still be
    // clicked, only without a key.
    const hasChord = !(os === 'windows' && noChordOnWindows)
    return {
      label,
      ...(hasChord && { accelerator: resolveAccelerator(accelerator, os === 'mac') }),
      ...(symbol && { symbol }),
      chord: id,
      // The window comes from the click, not from when the menu was built. Callers may spread a
      // row and replace this handler, as Search does, and still keep the label, key and `chord`.
      click: (window) => run(id, window),
    }
  }
}

/**
 * The separators belong to Cut and Select All, so they move along if `EDIT_ACTIONS` is reordered.
 * These rows have no click handler; `edit` says what they do.
 */
const editRows = (): MenuTemplate[] =>
  EDIT_ACTIONS.flatMap((edit) => [...(edit === 'cut' || edit === 'selectAll' ? [SEPARATOR] : []), { ...EDIT_ROWS[edit], edit }])

/**
 * Takes the row builder instead of the state, so that both kinds of window share these rows with
 * the system already settled.
 */
const zoomRows = (row: ReturnType<typeof shortcutRows>) => [
  row('actualSize', '1.magnifyingglass'),
  row('zoomIn', 'plus.magnifyingglass'),
  row('zoomOut', 'minus.magnifyingglass'),
]

/** On Windows and Linux, windows have their own buttons and keys, so this menu holds only what the app adds. */
function createWindowMenu(os: OperatingSystem, extra: MenuTemplate[]): MenuTemplate[] {
  // With nothing to add, the menu is left out altogether. That is why a window without the app has
  // no Window menu on Windows and Linux.
  if (os !== 'mac') return extra.length ? [{ label: 'Window', submenu: extra }] : []
  // Asks for the state at the moment of the click, since the person may have resized the window
  // after the menu was built. Any state other than `maximized` leads to `maximized`.
  const toggleMaximized = async (window: AppWindow) => window.setState((await window.state()) === 'maximized' ? 'normal' : 'maximized')
  const own: MenuTemplate[] = [
    { label: 'Minimize', click: (window) => window.setState('minimized') },
    { label: 'Zoom', click: toggleMaximized },
  ]
  return [{ label: 'Window', submenu: extra.length ? [...own, SEPARATOR, ...extra] : own }]
}

/**
 * An action that is left out removes its row.
 */
type HelpActions = { reportProblem?: MenuTemplate['click']; shortcutGuide?: MenuTemplate['click'] }

function createHelpMenu(
  { hasWebsite, sendsFeedback }: MenuState,
  actions: MenuActions,
  { reportProblem, shortcutGuide }: HelpActions,
): MenuTemplate {
  // Only the wording depends on this; the row and its action are the same either way.
  const feedback = sendsFeedback ? 'Send Feedback…' : 'Write a Report…'
  return {
    label: 'Help',
    submenu: [
      ...(reportProblem ? [{ label: feedback, symbol: 'exclamationmark.bubble', click: reportProblem }] : []),
      ...(hasWebsite ? [{ label: 'Support', symbol: 'questionmark.circle', click: () => actions.openSupport() }] : []),
      ...(shortcutGuide ? [SEPARATOR, { label: SHORTCUT_GUIDE.label, symbol: 'keyboard', click: shortcutGuide }] : []),
    ],
  }
}

/**
 * Reloading, the developer tools and the themes are offered in every window. The rows in the
 * middle need the app, so a window showing setup doesn't get them.
 */
function createDevToolsMenu({ os, isAppWindow }: MenuState, { run, command, leaveDeveloperMode }: MenuActions): MenuTemplate {
  const row = shortcutRows(os, run)
  // Takes the command first and returns a click handler, which then receives the window:
  // `tell('openDebugPages')` sends `{ type: 'openDebugPages' }` to the window whose menu was used.
  const tell = (type: 'openDebugPages' | 'toggleDeveloperStrip') => (window: AppWindow) => command(window, { type })
  return {
    label: 'Developer',
    submenu: [
      row('reloadApp', 'arrow.clockwise.circle'),
      { label: 'Open Developer Tools', symbol: 'hammer', click: (window) => window.openDeveloperTools() },
      ...(isAppWindow
        ? [
            { label: 'Debug Pages', symbol: 'ladybug', click: tell('openDebugPages') },
            row('captureWindow', 'camera'),
            {
              label: 'Toggle Developer Strip',
              symbol: 'rectangle.bottomhalf.filled',

              click: tell('toggleDeveloperStrip'),
            },
          ]
        : []),
      SEPARATOR,
      row('themeLight', 'sun.max'),
      row('themeDark', 'moon'),
      row('themeSystem', 'circle.lefthalf.filled'),
      SEPARATOR,
      { label: 'Turn Off Developer Mode', symbol: 'power', click: leaveDeveloperMode },
    ],
  }
}

/**
 * The updates are a list because there may be none; an empty list spreads into a menu without a
 * trace.
 */
type AppRows = Record<'about' | 'quit' | 'settings', MenuTemplate> & { updates: MenuTemplate[] }

function appRows({ os, isAppWindow, update }: MenuState, actions: MenuActions): AppRows {
  const row = shortcutRows(os, actions.run)
  // Disabled in other windows, because these rows lead to the app's own screens.
  const led = { ...(!isAppWindow && { isDisabled: true }) }
  // `led` is spread after the row, so its `isDisabled` wins. Quit doesn't get it, because a person
  // must be able to quit during setup too.
  return {
    about: { label: `About ${APP_NAME}`, ...led, click: (window) => actions.command(window, { type: 'about' }) },
    quit: row('quit'),
    settings: { ...row('settings', 'gear'), ...led },
    updates: update ? [{ ...updateMenuItem(update, actions), ...led }] : [],
  }
}

/**
 * The handlers are wrapped so that `triggerUpdate` receives the kind of update and not the window
 * that a click passes.
 */
function updateMenuItem(update: UpdateAction, { triggerUpdate }: Pick<MenuActions, 'triggerUpdate'>): MenuTemplate {
  return update === 'install'
    ? { label: 'Restart to Update', symbol: 'arrow.triangle.2.circlepath', click: () => triggerUpdate('install') }
    : { label: 'Check for Updates…', symbol: 'arrow.down.circle', click: () => triggerUpdate('check') }
}

/** Puts the app's own rows where each system expects them: in a menu with the app's name, or under File and Help. */
function withAppMenu(menus: MenuTemplate[], os: OperatingSystem, { about, quit, settings, updates }: AppRows): MenuTemplate[] {
  // On macOS the first menu is the one that carries the app's name, so it must lead the list. The
  // other labels stay plain there, because access keys belong to Windows and Linux.
  if (os === 'mac') return [{ label: APP_NAME, submenu: [about, ...updates, SEPARATOR, settings, SEPARATOR, quit] }, ...menus]
  // Keyed by the plain labels, which is why the lookup below uses `label` before the `&` is added.
  // Menus with other names get no extra rows.
  const added: Record<string, MenuTemplate[]> = {
    File: [SEPARATOR, settings, SEPARATOR, quit],
    Help: [SEPARATOR, ...updates, SEPARATOR, about],
  }
  // For example, `File` becomes `&File`, and its rows are followed by Settings and Quit. A label
  // that is not in `ACCESS_KEYS` falls back to its first letter.
  return menus.map(({ label = '', submenu, ...menu }) => ({
    ...menu,
    label: ACCESS_KEYS[label] ?? `&${label}`,
    ...(submenu && { submenu: [...submenu, ...(added[label] ?? [])] }),
  }))
}
