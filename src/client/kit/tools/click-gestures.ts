import type { MouseEvent } from 'react'
import { commandKeyHeld } from '../../../shared/os-conventions.ts'
import type { OpenEvent } from './open-gestures.ts'

export const MIDDLE_BUTTON = 1

/** As in browsers, the command key opens a background tab, and Shift alone opens a window. */
export const wantsNewTab = (event: Pick<OpenEvent, 'ctrlKey' | 'metaKey'>): boolean => commandKeyHeld(event)
export const wantsNewWindow = (event: Pick<OpenEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>): boolean =>
  event.shiftKey && !event.altKey && !event.ctrlKey && !event.metaKey

export type ClickGestures = ReturnType<typeof openClickGestures>
type Opens = { open: () => void; openInNewTab: () => void; openInNewWindow?: () => void }

/** The click handlers for all rows and cards that open something. */
export function openClickGestures({ open, openInNewTab, openInNewWindow }: Opens) {
  return {
    onClick(event: OpenEvent) {
      if (openInNewWindow && wantsNewWindow(event)) openInNewWindow()
      else if (wantsNewTab(event)) openInNewTab()
      else open()
    },
    onAuxClick(event: MouseEvent) {
      if (event.button !== MIDDLE_BUTTON) return
      event.preventDefault()
      openInNewTab()
    },
    onMouseDown(event: MouseEvent) {
      // Otherwise the browser would start to scroll with the pointer.
      if (event.button === MIDDLE_BUTTON) event.preventDefault()
    },
  }
}
