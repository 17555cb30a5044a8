/**
 * The notation for shortcuts ("CmdOrCtrl+Shift+T") that menus, the shortcut guide and the raw key events of a window share. A key that it
 * doesn't define never matches.
 */
type Chord = {
  alt: boolean
  control: boolean
  meta: boolean
  shift: boolean
  /** False if the typed character already depends on Shift. */
  comparesShift: boolean
  /** Whether the typed character or the physical key is compared. */
  on: 'key' | 'code'
  value: string
}

/**
 * A key event before the page gets it. `key` is the typed character, `code` the physical key, and `keyCode` the key by which the browser
 * finds its own shortcuts.
 */
export type KeyPress = { key: string; code: string; keyCode: number; alt: boolean; control: boolean; meta: boolean; shift: boolean }

type KeyDefinition = { on: 'key' | 'code'; value: string; shifted?: string; ignoresShift?: boolean }
type Modifiers = Pick<Chord, 'alt' | 'control' | 'meta' | 'shift'>

const MODIFIERS = new Map<string, keyof Modifiers | 'command'>([
  ['alt', 'alt'],
  ['option', 'alt'],
  ['cmd', 'meta'],
  ['command', 'meta'],
  ['meta', 'meta'],
  ['super', 'meta'],
  ['cmdorctrl', 'command'],
  ['commandorcontrol', 'command'],
  ['control', 'control'],
  ['ctrl', 'control'],
  ['shift', 'shift'],
])

/** What each digit types with Shift, starting with 0. */
const DIGIT_SHIFTED = ')!@#$%^&*('
const PUNCTUATION = new Map(
  Object.entries({ '`': '~', '-': '_', '=': '+', '[': '{', ']': '}', '\\': '|', ';': ':', "'": '"', ',': '<', '.': '>', '/': '?' }),
)
const SHIFTED_CHARACTERS = '~!@#$%^&*()_{}|:"<>?'
/** Named keys that type no character. */
const NAMED_CODES = new Map(
  Object.entries({
    backspace: 'Backspace',
    browserback: 'BrowserBack',
    browserforward: 'BrowserForward',
    browserrefresh: 'BrowserRefresh',
    capslock: 'CapsLock',
    delete: 'Delete',
    down: 'ArrowDown',
    end: 'End',
    enter: 'Enter',
    esc: 'Escape',
    escape: 'Escape',
    home: 'Home',
    insert: 'Insert',
    left: 'ArrowLeft',
    numadd: 'NumpadAdd',
    numdec: 'NumpadDecimal',
    numdiv: 'NumpadDivide',
    numlock: 'NumLock',
    nummult: 'NumpadMultiply',
    numsub: 'NumpadSubtract',
    pagedown: 'PageDown',
    pageup: 'PageUp',
    printscreen: 'PrintScreen',
    return: 'Enter',
    right: 'ArrowRight',
    scrolllock: 'ScrollLock',
    space: 'Space',
    tab: 'Tab',
    up: 'ArrowUp',
  }),
)

/** Returns the key combination for an accelerator, or undefined if any part of it isn't defined here. */
export function parseAccelerator(accelerator: string, isMac: boolean): Chord | undefined {
  const names = accelerator.split('+')
  const key = names.pop()
  const held: Modifiers = { alt: false, control: false, meta: false, shift: false }
  for (const name of names) {
    const modifier = MODIFIERS.get(name.toLowerCase())
    if (!modifier) return undefined
    held[modifier === 'command' ? (isMac ? 'meta' : 'control') : modifier] = true
  }
  const definition = key ? keyDefinition(key, held.alt) : undefined
  if (!definition) return undefined
  const { on, value, shifted, ignoresShift = false } = definition
  return { ...held, comparesShift: !ignoresShift, on, value: (held.shift && shifted) || value }
}

export function matchesAccelerator(event: KeyPress, accelerator: string, isMac: boolean): boolean {
  const chord = parseAccelerator(accelerator, isMac)
  if (!chord || event.alt !== chord.alt || event.control !== chord.control || event.meta !== chord.meta) return false
  if (chord.comparesShift && event.shift !== chord.shift) return false
  const { on, value } = chord
  return on === 'code' ? event.code === value : letterOf(event) === value || event.key.toLowerCase() === value || isDigitOf(value, event)
}

/**
 * What a key types, or the letter that a shortcut means by it. Keyboards of other scripts type letters of their own there, vowel signs, or
 * "'" where Hebrew ones have the W. The browser takes such a key for the Latin letter, so that its own Ctrl+W would close the whole window.
 */
export function letterOf({ key, keyCode }: Pick<KeyPress, 'key' | 'keyCode'>): string {
  const isOfOtherScript = keyCode >= 65 && keyCode <= 90 && !/\p{Script=Latin}/u.test(key)
  return (isOfOtherScript ? String.fromCharCode(keyCode) : key).toLowerCase()
}

/** French keyboards type digits only with Shift, so the key's position is compared. Keys that type the zoom characters keep that meaning. */
const isDigitOf = (value: string, { code, key }: KeyPress): boolean => code === `Digit${value}` && !'+-='.includes(key)

/** With Alt, many layouts type other characters, so letters and digits are then compared by their physical key. */
function keyDefinition(key: string, withAlt: boolean): KeyDefinition | undefined {
  const name = key.toLowerCase()
  if (/^[a-z]$/.test(name)) return withAlt ? { on: 'code', value: `Key${name.toUpperCase()}` } : { on: 'key', value: name }
  if (/^\d$/.test(name)) {
    return withAlt ? { on: 'code', value: `Digit${name}` } : { on: 'key', value: name, shifted: DIGIT_SHIFTED[Number(name)] }
  }
  if (withAlt) return positionalDefinition(name)
  if (name === 'plus') return { on: 'key', value: '+', ignoresShift: true }
  if (PUNCTUATION.has(name)) return { on: 'key', value: name, shifted: PUNCTUATION.get(name) }
  if (name.length === 1 && SHIFTED_CHARACTERS.includes(name)) return { on: 'key', value: name, ignoresShift: true }
  return positionalDefinition(name)
}

/** Returns the definition of a key that is always compared by its position. */
function positionalDefinition(name: string): KeyDefinition | undefined {
  if (/^f(?:[1-9]|1\d|2[0-4])$/.test(name)) return { on: 'code', value: name.toUpperCase() }
  if (/^num\d$/.test(name)) return { on: 'code', value: `Numpad${name[3]}` }
  const code = NAMED_CODES.get(name)
  return code ? { on: 'code', value: code } : undefined
}
