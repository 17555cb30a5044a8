import { letterOf } from '../../../../../shared/accelerators.ts'
import { commandKeyHeld, currentOs, type OperatingSystem } from '../../../../../shared/os-conventions.ts'

type Press = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'key' | 'keyCode' | 'metaKey' | 'shiftKey'>

/** Whether a key would change a text: by typing, deleting, pasting, cutting or undoing, or by making words bold, italic or underlined. */
export function isWritingKey(press: Press, os: OperatingSystem = currentOs()): boolean {
  const { altKey, ctrlKey, key, metaKey, shiftKey } = press
  if (altKey) return false
  if (!ctrlKey && !metaKey) return key === 'Backspace' || key === 'Delete' || key.length === 1
  // On a Mac, the I shows the file's information.
  return commandKeyHeld(press, os) && !shiftKey && (os === 'mac' ? 'buvxz' : 'biuvxz').includes(letterOf(press))
}
