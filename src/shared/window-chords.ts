import { matchesAccelerator, parseAccelerator, type KeyPress } from './accelerators.ts'
import type { OperatingSystem } from './os-conventions.ts'
import {
  ADDRESS_SHORTCUT,
  CODE_EDITOR_SHORTCUTS,
  resolveAccelerator,
  WINDOW_MENU_SHORTCUTS,
  WINDOW_SHORTCUTS,
  type Shortcut,
  type WindowShortcutId,
} from './shortcuts.ts'

// Who answers a key that is pressed in a window: the window's chords come before its page, the menu's keys get what the page left.

export type WindowMenuShortcutId = keyof typeof WINDOW_MENU_SHORTCUTS
/** `showMenu` opens the app's menu from the keyboard; `closeWindow` stands for "Close Tab" where there are no tabs. */
export type ChordId = WindowShortcutId | WindowMenuShortcutId | 'address' | 'showMenu' | 'closeWindow'

type Entry = readonly [id: ChordId, shortcut: Shortcut]

/** Off macOS, the key that opens an app's menu. */
const MENU_KEY: Shortcut = { label: 'Show Menu', group: 'App', accelerator: 'F10' }

const ADDRESS: Entry = ['address', ADDRESS_SHORTCUT]

/** A window's page listens for these itself, so that the next key already goes where they lead. */
export const ANSWERED_BY_PAGE = ['search', 'commandMenu', 'editPage', 'address', 'nextArea', 'previousArea'] as const
type PageChordId = (typeof ANSWERED_BY_PAGE)[number]
const isPages = (id: ChordId): id is PageChordId => (ANSWERED_BY_PAGE as readonly ChordId[]).includes(id)

const all = Object.entries(WINDOW_SHORTCUTS) as [WindowShortcutId, Shortcut][]
const IN_PAGE: readonly Entry[] = [...all.filter(([id]) => isPages(id)), ADDRESS]
const BEFORE_PAGE: readonly Entry[] = all.filter(([id, { group }]) => !isPages(id) && group !== 'Developer')
const AFTER_PAGE: readonly Entry[] = [
  ...(Object.entries(WINDOW_MENU_SHORTCUTS) as [WindowMenuShortcutId, Shortcut][]),
  ...all.filter(([id, { group }]) => group === 'Developer' || CODE_EDITOR_SHORTCUTS.has(id)),
  ['showMenu', MENU_KEY],
]

const CHORD_IDS: ReadonlySet<string> = new Set(['closeWindow', ...[...all, ADDRESS, ...AFTER_PAGE].map(([id]) => id)])
export const isChordId = (id: string): id is ChordId => CHORD_IDS.has(id)

export type KeyboardState = {
  os: OperatingSystem
  /** First-run setup is drawn over the window: it has no tabs yet, and its page gets every key. */
  isSetupUp: boolean
  /** A code editor of the page has the keyboard. */
  isInCodeEditor: boolean
}

/** The chord that a key press means before the page sees it. */
export function chordBeforePage(press: KeyPress, { os, isSetupUp, isInCodeEditor }: KeyboardState): ChordId | undefined {
  if (isSetupUp) return undefined
  const id = chordIn(BEFORE_PAGE, press, os)
  return isInCodeEditor && id !== undefined && CODE_EDITOR_SHORTCUTS.has(id) ? undefined : id
}

/** The chord that the window's page makes of a key press itself. */
export function chordInPage(press: KeyPress, os: OperatingSystem): PageChordId | undefined {
  const id = chordIn(IN_PAGE, press, os)
  return id && isPages(id) ? id : undefined
}

/** What the menu makes of a key press that the page did not use. */
export function chordAfterPage(press: KeyPress, { os, isSetupUp }: Pick<KeyboardState, 'os' | 'isSetupUp'>): ChordId | undefined {
  if (isSetupUp && chordIn([['closeTab', WINDOW_SHORTCUTS.closeTab]], press, os)) return 'closeWindow'
  return chordIn(AFTER_PAGE, press, os)
}

function chordIn(entries: readonly Entry[], press: KeyPress, os: OperatingSystem): ChordId | undefined {
  return entries.find(([id, shortcut]) => acceleratorsOf(id, shortcut, os).some((one) => matchesAccelerator(press, one, os === 'mac')))?.[0]
}

function acceleratorsOf(id: ChordId, { accelerator, also = [], noChordOnWindows = false }: Shortcut, os: OperatingSystem): string[] {
  if ((os === 'windows' && noChordOnWindows) || (os === 'mac' && (id === 'address' || id === 'showMenu'))) return []
  return [accelerator, ...also].map((one) => resolveAccelerator(one, os === 'mac'))
}

/** Every chord as a page of the web reports it when it has the keyboard: "Control+Shift+t" and what it means. */
export function chordsOfGuests(os: OperatingSystem): Map<string, ChordId> {
  const entries: Entry[] = [...all, ADDRESS, ...AFTER_PAGE]
  return new Map(
    entries.flatMap(([id, shortcut]) =>
      acceleratorsOf(id, shortcut, os).flatMap((accelerator) => guestNamesOf(accelerator, os).map((name) => [name, id] as const)),
    ),
  )
}

function guestNamesOf(accelerator: string, os: OperatingSystem): string[] {
  const chord = parseAccelerator(accelerator, os === 'mac')
  if (!chord) return []
  const key = chord.on === 'key' ? chord.value : keyOfCode(chord.value, chord.shift)
  const name = (shift: boolean) =>
    [chord.control && 'Control', chord.alt && 'Alt', shift && 'Shift', chord.meta && 'Meta', key].filter(Boolean).join('+')
  return chord.comparesShift ? [name(chord.shift)] : [name(false), name(true)]
}

/** What a physical key is called by what it types. */
function keyOfCode(code: string, shift: boolean): string {
  const digit = /^Digit(\d)$/.exec(code)?.[1]
  if (digit) return shift ? ')!@#$%^&*('[Number(digit)] : digit
  const letter = /^Key([A-Z])$/.exec(code)?.[1]
  return letter?.toLowerCase() ?? { NumpadAdd: '+', NumpadSubtract: '-' }[code] ?? code.replace(/^Numpad(\d)$/, '$1')
}
