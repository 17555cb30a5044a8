import type { KeyboardEvent } from 'react'
import { letterOf } from '../../../shared/accelerators.ts'
import { commandKeyHeld } from '../../../shared/os-conventions.ts'
import { isTypingTarget } from './is-typing-target.ts'

/**
 * Lets Ctrl+A select everything in the surface that listens with it, including what isn't rendered yet. The browser itself would select the
 * whole window. The Edit menu presses the same key.
 */
export function selectSurface(event: KeyboardEvent): void {
  const isSelectAll = commandKeyHeld(event) && letterOf(event) === 'a' && !event.shiftKey && !event.altKey
  if (!isSelectAll || event.defaultPrevented || isTypingTarget(event.target)) return
  event.preventDefault()
  getSelection()?.selectAllChildren(event.currentTarget)
}
