import { useEffect } from 'react'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { isKeyboardInPage, sendKeyboardTo } from '../../../../lib/guest-pool/pool.ts'
import { registerPagePlace } from '../../commands/page-places.ts'

/** Lets the window's keys find the page that is drawn over a place. */
export function usePagePlace(place: Element | null, target: BrowserTargetId | undefined, isTab = false): void {
  useEffect(() => {
    if (!place || target === undefined) return undefined
    const takeKeyboard = () => {
      // The person leaves the field in which they write, which else keeps the keyboard from pages.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
      sendKeyboardTo(target)
    }
    return registerPagePlace(place, { hasKeyboard: () => isKeyboardInPage(target), isTab, takeKeyboard })
  }, [isTab, place, target])
}
