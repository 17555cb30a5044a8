import { letterOf } from '../../../shared/accelerators.ts'
import { commandKeyHeld, isMacOS } from '../../../shared/os-conventions.ts'
import { pressCommandKey } from '../tools/press-command-key.ts'

export type UndoWay = 'undo' | 'redo'
type PressedKey = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'key' | 'keyCode' | 'metaKey' | 'shiftKey'>

/** What a key means in every editor, if it is the shortcut for undo or redo. */
export function undoKeyOf(event: PressedKey): UndoWay | undefined {
  if (!commandKeyHeld(event) || event.altKey) return undefined
  const letter = letterOf(event)
  if (letter === 'z') return event.shiftKey ? 'redo' : 'undo'
  return letter === 'y' && !event.shiftKey && !isMacOS() ? 'redo' : undefined
}

/** Presses the shortcut where the focus is, for menus. */
export const pressUndoKey = (way: UndoWay): boolean => pressCommandKey('z', way === 'redo')
