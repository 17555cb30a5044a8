import { getDefaultStore } from 'jotai'
import { modalBackStackAtom, windowHoldsAtom } from '../../../hooks/use-hold-window.ts'
import type { Store } from '../app-tabs/walk-tab.ts'
import { stepSurfaceAt } from './own-history.ts'
import { runPageChord, type Direction } from './page-chords.ts'

export const isWindowHeld = (store: Store = getDefaultStore()): boolean => store.get(windowHoldsAtom).length > 0

/**
 * Answers a press of back or forward in place of the tab while something lies over the window; false when nothing does. `pressed` is
 * what lay under the pointer, absent for a press of a key.
 */
export function heldByModal(direction: Direction, pressed?: Element, store: Store = getDefaultStore()): boolean {
  if (!isWindowHeld(store)) return false
  if (runPageChord(direction) || stepSurfaceAt(direction, pressed)) return true
  const latest = store.get(modalBackStackAtom).at(-1)
  if (direction === 'back') latest?.run()
  else latest?.forward()
  return true
}

/** The close-tab chord while the window is held: the innermost holder's own way out, if it has one now. */
export function closeInnermostHold(store: Store = getDefaultStore()): boolean {
  const innermost = store.get(windowHoldsAtom).at(-1)
  innermost?.close?.()
  return innermost !== undefined
}
