/*
 * Turns key presses in a listing into commands and writes the shortcut texts that menus show for
 * the same actions. Both sides read the system's entry in `OS_CONVENTIONS` and share the constants
 * below, so a changed chord there reaches the keyboard and the menu together. Presses are tested
 * in a fixed order: whole chords first, then arrows, then keys without a modifier, and typed
 * characters last. An earlier test wins, so moving one can change what a key does.
 */
import { matchesAccelerator } from '../../../../shared/accelerators.ts'
import { acceleratorOf, currentOs, OS_CONVENTIONS, type HeldChord, type OperatingSystem } from '../../../../shared/os-conventions.ts'
import { resolveAccelerator, SHORTCUT_GUIDE, WINDOW_SHORTCUTS } from '../../../../shared/shortcuts.ts'
import { formatAcceleratorTextFor } from '../../../kit/tools/format-accelerator.ts'

/** A key press, as the browser reports it. */
export type ListingPress = Pick<KeyboardEvent, 'altKey' | 'code' | 'ctrlKey' | 'key' | 'keyCode' | 'metaKey' | 'shiftKey'>
export type Direction = 'up' | 'down' | 'left' | 'right'
export type Leap = 'first' | 'last' | 'page-up' | 'page-down'

export type ListingCommand =
  | {
      type:
        | 'copy'
        | 'copy-path'
        | 'cut'
        | 'duplicate'
        | 'move-here'
        | 'new-folder'
        | 'open'
        | 'parent'
        | 'rename'
        | 'return'
        | 'select-all'
        | 'space'
        | 'toggle-hidden'
        | 'trash'
    }
  | { type: 'move'; direction: Direction; extend: boolean }
  | { type: 'leap'; to: Leap; extend: boolean }
  | { type: 'type-ahead'; char: string }

const DIRECTIONS: Partial<Record<string, Direction>> = { ArrowUp: 'up', ArrowDown: 'down', ArrowLeft: 'left', ArrowRight: 'right' }
const LEAPS: Partial<Record<string, Leap>> = { Home: 'first', End: 'last', PageUp: 'page-up', PageDown: 'page-down' }
const SELECT_ALL = 'CmdOrCtrl+A'
const NEW_FOLDER = 'CmdOrCtrl+Shift+N'
const COPY_KEY: HeldChord = { key: 'C', alt: false, shift: false }
/**
 * Matches one code point that is a control, format, private-use, surrogate or unassigned
 * character, so that such keys don't start a type-ahead.
 */
const UNTYPED = /^[\p{Cc}\p{Cf}\p{Co}\p{Cs}\p{Cn}]$/u

/** What a key press means in the listing, as in the system's own file manager. Null for a key that others may handle. */
export function listingCommandOf(press: ListingPress, os: OperatingSystem = currentOs()): ListingCommand | null {
  const { commandKey, files } = OS_CONVENTIONS[os]
  const is = (accelerator: string) => matches(press, accelerator, os)
  // A system without a chord for an action leaves it undefined, and then no press can match it.
  const holds = (chord: HeldChord | undefined) => chord !== undefined && is(acceleratorOf(chord))
  const isDelete = is(`${files.trashKey.withCommandKey ? 'CmdOrCtrl+' : ''}${os === 'mac' ? 'Backspace' : 'Delete'}`)

  if (is(SELECT_ALL)) return { type: 'select-all' }
  if (isDelete || holds(files.trashChord)) return { type: 'trash' }
  if (holds(files.hiddenFilesKey)) return { type: 'toggle-hidden' }
  if (holds(files.cutKey)) return { type: 'cut' }
  if (holds(files.moveHereKey)) return { type: 'move-here' }
  if (is(NEW_FOLDER)) return { type: 'new-folder' }
  if (holds(files.copyPathKey)) return { type: 'copy-path' }
  if (holds(COPY_KEY)) return { type: 'copy' }
  if (holds(files.duplicateKey)) return { type: 'duplicate' }
  if (is(files.parentKey)) return { type: 'parent' }
  const { altKey, key, shiftKey } = press
  const isCommandHeld = press[commandKey]
  // Has to come before the arrows, which give up as soon as Control or Meta is held. `commandKey`
  // picks the system's own modifier, so Meta+ArrowDown on Linux isn't caught here and ends as
  // null.
  if (is('CmdOrCtrl+O') || (isCommandHeld && key === 'ArrowDown')) return { type: 'open' }
  const isHeld = press.metaKey || press.ctrlKey
  const direction = DIRECTIONS[key]
  if (direction) return isHeld ? null : { type: 'move', direction, extend: shiftKey }
  // From here on Shift is the only modifier that can still be down.
  if (isHeld || altKey) return null
  // On a Mac these keys only scroll, which the browser does by itself.
  const leap = os === 'mac' ? undefined : LEAPS[key]
  if (leap) return { type: 'leap', to: leap, extend: shiftKey }
  // Where Enter is the rename key, the caller gets `return` and `rename` is never reached through
  // Enter.
  if (key === 'Enter') return { type: files.renameKey === 'Enter' ? 'return' : 'open' }
  if (key === files.renameKey) return shiftKey ? null : { type: 'rename' }
  // A space is a single printable character too, so it must be taken out before type-ahead.
  if (key === ' ') return { type: 'space' }
  // `Array.from` counts code points, so a character of two UTF-16 units still passes, while named
  // keys such as `Tab` or `F5` are too long.
  const isCharacter = Array.from(key).length === 1 && !UNTYPED.test(key)
  return isCharacter && key !== SHORTCUT_GUIDE.accelerator ? { type: 'type-ahead', char: key } : null
}

function matches(
  { altKey, code, ctrlKey, key, keyCode, metaKey, shiftKey }: ListingPress,
  accelerator: string,
  os: OperatingSystem,
): boolean {
  return matchesAccelerator(
    { key, code, keyCode, alt: altKey, control: ctrlKey, meta: metaKey, shift: shiftKey },
    accelerator,
    os === 'mac',
  )
}

type ListingKeys = Record<
  'copy' | 'copyPath' | 'cut' | 'duplicate' | 'info' | 'moveHere' | 'newFolder' | 'open' | 'paste' | 'preview' | 'rename' | 'trash',
  string | undefined
>

/** The shortcuts that menus show for the same actions. */
export function listingKeys(os: OperatingSystem = currentOs()): ListingKeys {
  const { deleteKey, files, keyJoiner } = OS_CONVENTIONS[os]
  const write = (accelerator: string) => formatAcceleratorTextFor({ accelerator, os })
  const writeHeld = (chord: HeldChord | undefined) => chord && write(acceleratorOf(chord))
  // An undefined text means that the system has no such shortcut. `open` mirrors the Enter rule of
  // `listingCommandOf`. `deleteKey` is display text already, so only the modifier is formatted
  // before joining: `⌘⌫` on a Mac, plain `Delete` on Windows.
  return {
    copy: writeHeld(COPY_KEY),
    copyPath: writeHeld(files.copyPathKey),
    cut: writeHeld(files.cutKey),
    duplicate: writeHeld(files.duplicateKey),
    info: write(resolveAccelerator(WINDOW_SHORTCUTS.fileInfo.accelerator, os === 'mac')),
    moveHere: writeHeld(files.moveHereKey),
    newFolder: write(NEW_FOLDER),
    open: write(files.renameKey === 'Enter' ? 'CmdOrCtrl+O' : 'Enter'),
    paste: write('CmdOrCtrl+V'),
    preview: write('Space'),
    rename: write(files.renameKey),
    trash: files.trashKey.withCommandKey ? [write('CmdOrCtrl'), deleteKey].join(keyJoiner) : deleteKey,
  }
}
