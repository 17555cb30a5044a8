/*
 * Checks how key presses match shortcuts, which texts are refused as shortcuts, and that the
 * shortcut tables have no conflicts. The first part uses made-up key events, the last parses the
 * real tables once for each kind of system.
 */
import { expect, test } from 'vitest'
import { matchesAccelerator, parseAccelerator, type KeyPress } from './accelerators.ts'
import { resolveAccelerator, WINDOW_MENU_SHORTCUTS, WINDOW_SHORTCUTS, type Shortcut } from './shortcuts.ts'

/**
 * No modifier is held unless a row says so, and `code` and `keyCode` are blank, so such a row
 * depends on `key`.
 */
const press = (key: string, held: Partial<KeyPress> = {}): KeyPress => ({
  key,
  code: '',
  keyCode: 0,
  alt: false,
  control: false,
  meta: false,
  shift: false,
  ...held,
})

// The typed character counts first: `ö` on the W key isn't a W, and `-` on `Digit6` isn't a 6, as
// it has a shortcut of its own. A character of another script, such as `ц`, falls back to the
// key's position and code. `+` matches with or without Shift, because layouts differ in whether it
// needs it.
test.each<[string, 'mac' | 'other', KeyPress, boolean]>([
  ['CmdOrCtrl+W', 'mac', press('w', { meta: true }), true],
  ['CmdOrCtrl+W', 'other', press('w', { control: true }), true],
  ['CmdOrCtrl+W', 'other', press('w', { meta: true }), false],
  ['Ctrl+W', 'mac', press('w', { control: true }), true],
  ['CmdOrCtrl+Shift+T', 'other', press('T', { control: true, shift: true }), true],
  ['CmdOrCtrl+Shift+T', 'other', press('t', { control: true }), false],
  ['CmdOrCtrl+Plus', 'other', press('+', { control: true, shift: true }), true],
  ['CmdOrCtrl+Plus', 'other', press('+', { control: true }), true],
  ['CmdOrCtrl+?', 'mac', press('?', { meta: true, shift: true }), true],
  ['Alt+T', 'mac', press('†', { alt: true, code: 'KeyT' }), true],
  ['CmdOrCtrl+W', 'other', press('ц', { control: true, code: 'KeyW', keyCode: 87 }), true],
  // A Hebrew keyboard, a Hindi one, and Dvorak, where the same position isn't a W.
  ['CmdOrCtrl+W', 'other', press("'", { control: true, code: 'KeyW', keyCode: 87 }), true],
  ['CmdOrCtrl+T', 'other', press('ू', { control: true, code: 'KeyT', keyCode: 84 }), true],
  ['CmdOrCtrl+W', 'other', press(',', { control: true, code: 'KeyW', keyCode: 188 }), false],
  ['CmdOrCtrl+W', 'other', press('ö', { control: true, code: 'KeyW', keyCode: 87 }), false],
  ['CmdOrCtrl+1', 'other', press('&', { control: true, code: 'Digit1' }), true],
  ['CmdOrCtrl+6', 'other', press('-', { control: true, code: 'Digit6' }), false],
  ['F13', 'other', press('F13', { code: 'F13' }), true],
  ['Alt+F13', 'other', press('F13', { code: 'F13', alt: true }), true],
  ['CmdOrCtrl+Shift+1', 'other', press('!', { control: true, shift: true }), true],
])('%s on %s and the key press %o: %s', (accelerator, system, event, matches) => {
  expect(matchesAccelerator(event, accelerator, system === 'mac')).toBe(matches)
})

// `constructor` is a property that plain objects inherit, so a careless lookup in a table of key
// names would find it.
test.each(['Hyper+W', 'CmdOrCtrl+', 'f25', 'Ctrl+Foo', '', 'constructor', 'CmdOrCtrl+num12'])(
  '%j is not a valid shortcut',
  (accelerator) => {
    expect(parseAccelerator(accelerator, false)).toBeUndefined()
  },
)

// Runs for both systems, since two shortcuts may differ on one and collide on the other.
test.each([true, false])('every shortcut has its own keys (macOS: %s)', (isMac) => {
  const all: Shortcut[] = [...Object.values(WINDOW_SHORTCUTS), ...Object.values(WINDOW_MENU_SHORTCUTS)]
  // Includes the unlisted alternatives: `zoomIn` alone gives three chords.
  const chords = all.flatMap(({ accelerator, also = [] }) =>
    [accelerator, ...also].map((one) => parseAccelerator(resolveAccelerator(one, isMac), isMac)),
  )
  // Must hold before the count below, where a single shortcut that can't be parsed would pass as
  // one more distinct chord.
  expect(chords).not.toContain(undefined)
  // A set compares objects by identity, so the chords are compared as JSON.
  expect(new Set(chords.map((chord) => JSON.stringify(chord))).size).toBe(chords.length)
  // Ctrl+Alt is AltGr, which many layouts need for typing.
  expect(chords.filter((chord) => !isMac && chord?.control && chord.alt && !chord.shift)).toEqual([])
})
