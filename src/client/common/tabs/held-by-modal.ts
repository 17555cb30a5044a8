import { getDefaultStore } from 'jotai'
import { modalBackStackAtom, windowHoldsAtom } from '../../kit/hooks/use-hold-window.ts'
import type { Store } from './app-tabs/walk-tab.ts'
import { stepSurfaceAt } from './own-history.ts'
import { runPageChord, type Direction } from './page-chords.ts'

export const isWindowHeld = (store: Store = getDefaultStore()): boolean => store.get(windowHoldsAtom).length > 0

/**
 * Handles back and forward while something covers the window. Returns false if nothing does. `pressed` is the element under the pointer, or
 * undefined for a key press.
 */
export function heldByModal(direction: Direction, pressed?: Element, store: Store = getDefaultStore()): boolean {
  if (!isWindowHeld(store)) return false
  if (runPageChord(direction) || stepSurfaceAt(direction, pressed)) return true
  const latest = store.get(modalBackStackAtom).at(-1)
  if (direction === 'back') latest?.run()
  else latest?.forward()
  return true
}

/** Handles the close-tab shortcut while something covers the window: closes the innermost cover, if it can be closed now. */
export function closeInnermostHold(store: Store = getDefaultStore()): boolean {
  const innermost = store.get(windowHoldsAtom).at(-1)
  innermost?.close?.()
  return innermost !== undefined
}
