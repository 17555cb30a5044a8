import type { MouseEvent } from 'react'
import { MIDDLE_BUTTON, wantsNewTab, wantsNewWindow } from '../../kit/tools/click-gestures.ts'
import { useGesturesFor } from '../files/open/use-gestures-for.ts'

/** Returns the click handlers for a page's row. `open` is what the list does on a plain click. */
export function usePageClicks() {
  const gesturesFor = useGesturesFor()
  return (address: string, open: (address: string) => void) => {
    const { destinations } = gesturesFor({ kind: 'page', url: address })
    const newTab = destinations.find(({ id }) => id === 'openNewTab')
    const newWindow = destinations.find(({ id }) => id === 'openNewWindow')
    return {
      onAuxClick(event: MouseEvent) {
        if (event.button !== MIDDLE_BUTTON || !newTab) return
        event.preventDefault()
        newTab.run()
      },
      onClick(event: MouseEvent) {
        if (newWindow && wantsNewWindow(event)) newWindow.run()
        else if (newTab && wantsNewTab(event)) newTab.run()
        else open(address)
      },
      onMouseDown(event: MouseEvent) {
        // Otherwise the browser starts its scroll mode for the middle button.
        if (event.button === MIDDLE_BUTTON) event.preventDefault()
      },
    }
  }
}
