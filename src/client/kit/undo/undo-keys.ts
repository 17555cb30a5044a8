import { letterOf } from '../../../shared/accelerators.ts'
import { commandKeyHeld, isMacOS } from '../../../shared/os-conventions.ts'

export type UndoWay = 'undo' | 'redo'
type PressedKey = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'key' | 'keyCode' | 'metaKey' | 'shiftKey'>

/** What a key means in every editor, if it is the shortcut for undo or redo. */
export function undoKeyOf(event: PressedKey): UndoWay | undefined {
  if (!commandKeyHeld(event) || event.altKey) return undefined
  const letter = letterOf(event)
  if (letter === 'z') return event.shiftKey ? 'redo' : 'undo'
  return letter === 'y' && !event.shiftKey && !isMacOS() ? 'redo' : undefined
}

/** Presses the shortcut where the focus is, for menus. So they do the same as the key, also in tables and drawings. */
export function pressUndoKey(way: UndoWay): void {
  const isShift = way === 'redo'
  const key = { code: 'KeyZ', key: isShift ? 'Z' : 'z', keyCode: 90, shiftKey: isShift, [isMacOS() ? 'metaKey' : 'ctrlKey']: true }
  const target = document.activeElement ?? document.body
  target.dispatchEvent(new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true, composed: true }))
}
