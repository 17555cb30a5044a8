import { currentOs, OS_CONVENTIONS, type OperatingSystem } from '../../shared/os-conventions.ts'

type Modifier = 'Ctrl' | 'Alt' | 'Shift' | 'Cmd'
type AcceleratorOnSystem = { accelerator: string; os: OperatingSystem }

/** The order in which each system writes a chord's modifiers. */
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
/** Names that read differently from how accelerators spell them; the rest stand as they are. */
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

/** An accelerator's keys as one text each, in the order in which the system writes them. */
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

/** The same as one text, for a sentence, a menu or a tooltip. */
export const formatAcceleratorTextFor = (accelerator: AcceleratorOnSystem): string =>
  formatAcceleratorFor(accelerator).join(OS_CONVENTIONS[accelerator.os].keyJoiner)

/** The key caps of an accelerator on this window's system. */
export const formatAccelerator = (accelerator: string): string[] => formatAcceleratorFor({ accelerator, os: currentOs() })
export const formatAcceleratorText = (accelerator: string): string => formatAcceleratorTextFor({ accelerator, os: currentOs() })
