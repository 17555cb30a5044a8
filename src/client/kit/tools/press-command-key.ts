import { isMacOS } from '../../../shared/os-conventions.ts'

/**
 * Presses the shortcut of a letter where the focus is, for menus. So they do the same as the key, also in tables and drawings. Returns whether
 * anything there handled it.
 */
export function pressCommandKey(letter: string, isShift = false): boolean {
  const upper = letter.toUpperCase()
  const key = { code: `Key${upper}`, key: isShift ? upper : letter, keyCode: upper.charCodeAt(0), shiftKey: isShift }
  const how = { bubbles: true, cancelable: true, composed: true, [isMacOS() ? 'metaKey' : 'ctrlKey']: true }
  return !(document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent('keydown', { ...key, ...how }))
}
