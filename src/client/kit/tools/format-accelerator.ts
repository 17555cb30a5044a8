import { currentOs, OS_CONVENTIONS, type OperatingSystem } from '../../../shared/os-conventions.ts'

type Modifier = 'Ctrl' | 'Alt' | 'Shift' | 'Cmd'
type AcceleratorOnSystem = { accelerator: string; os: OperatingSystem }

/** The order in which each system writes the modifiers of a shortcut. */
const MODIFIER_ORDER: Record<OperatingSystem, Modifier[]> = {
  mac: ['Ctrl', 'Alt', 'Shift', 'Cmd'],
  windows: ['Cmd', 'Ctrl', 'Alt', 'Shift'],
  linux: ['Cmd', 'Ctrl', 'Alt', 'Shift'],
}
const MODIFIERS: Record<string, Modifier> = {
  Alt: 'Alt',
  Option: 'Alt',
  Shift: 'Shift',
  Ctrl: 'Ctrl',
  Control: 'Ctrl',
  Cmd: 'Cmd',
  Command: 'Cmd',
  Super: 'Cmd',
  Meta: 'Cmd',
}

const ARROWS = { Up: '↑', Down: '↓', Left: '←', Right: '→' }
/** Keys that are shown differently from their names in accelerators. All others are shown by name. */
const TEXTS: Record<OperatingSystem, Record<string, string>> = {
  mac: {
    Ctrl: '⌃',
    Alt: '⌥',
    Shift: '⇧',
    Cmd: '⌘',
    Plus: '+',
    Escape: 'esc',
    Esc: 'esc',
    Tab: '⇥',
    Space: 'Space',
    Enter: '↩',
    Return: '↩',
    Backspace: OS_CONVENTIONS.mac.deleteKey,
    Delete: '⌦',
    PageUp: '⇞',
    PageDown: '⇟',
    ...ARROWS,
  },
  windows: { Cmd: 'Win', Plus: '+', Escape: 'Esc', PageUp: 'Page Up', PageDown: 'Page Down', ...ARROWS },
  linux: { Cmd: 'Super', Plus: '+', Escape: 'Esc', PageUp: 'Page Up', PageDown: 'Page Down', ...ARROWS },
}

/** Returns the keys of an accelerator, in the order in which the system writes them. */
export function formatAcceleratorFor({ accelerator, os }: AcceleratorOnSystem): string[] {
  const command: Modifier = OS_CONVENTIONS[os].commandKey === 'metaKey' ? 'Cmd' : 'Ctrl'
  const names = accelerator.split('+').filter(Boolean)
  const modifierOf = (name: string) => (/^(CmdOrCtrl|CommandOrControl)$/.test(name) ? command : MODIFIERS[name])
  const held = new Set(names.map(modifierOf))
  const keys = names.filter((name) => !modifierOf(name))
  return [...MODIFIER_ORDER[os].filter((modifier) => held.has(modifier)), ...keys].map((name) => {
    const text = TEXTS[os][name] ?? name
    return text.length === 1 ? text.toUpperCase() : text
  })
}

/** Returns an accelerator as a single text, for a sentence, a menu or a tooltip. */
export const formatAcceleratorTextFor = (accelerator: AcceleratorOnSystem): string =>
  formatAcceleratorFor(accelerator).join(OS_CONVENTIONS[accelerator.os].keyJoiner)

/** Returns the keys of an accelerator as this window's system shows them. */
export const formatAccelerator = (accelerator: string): string[] => formatAcceleratorFor({ accelerator, os: currentOs() })
export const formatAcceleratorText = (accelerator: string): string => formatAcceleratorTextFor({ accelerator, os: currentOs() })
