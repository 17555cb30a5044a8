import { useEffect, useRef, type MouseEvent, type PointerEvent } from 'react'

const OPENING_RELEASE_MS = 400

export type PanelPointerHandlers = {
  onPointerDownCapture?: (event: PointerEvent<HTMLDivElement>) => void
  onPointerUpCapture?: (event: PointerEvent<HTMLDivElement>) => void
}

/**
 * Keeps the release of the right click that raised a menu from choosing a row. A menu that has no room flips over the pointer,
 * where that release would fall on a row, "Delete" included. Call it in a component that is mounted with the menu's panel, and
 * spread the answer onto the panel.
 */
export function useOpeningReleaseGuard({ onPointerDownCapture, onPointerUpCapture }: PanelPointerHandlers = {}) {
  const opening = useRef({ at: 0, wasPressedInside: false, isHeldBack: false })
  useEffect(() => {
    const opened = () => {
      opening.current = { at: performance.now(), wasPressedInside: false, isHeldBack: false }
    }
    opened()
    document.addEventListener('contextmenu', opened, true)
    return () => document.removeEventListener('contextmenu', opened, true)
  }, [])

  return {
    onPointerDownCapture(event: PointerEvent<HTMLDivElement>) {
      opening.current.wasPressedInside = true
      onPointerDownCapture?.(event)
    },
    onPointerUpCapture(event: PointerEvent<HTMLDivElement>) {
      const { at, wasPressedInside } = opening.current
      // By when the button was let go: a busy window hears of it late.
      const isHeldBack = !wasPressedInside && event.timeStamp - at < OPENING_RELEASE_MS
      opening.current.isHeldBack = isHeldBack
      if (isHeldBack) event.stopPropagation()
      else onPointerUpCapture?.(event)
    },
    /** Rows are chosen by the mouse event that follows the pointer's. */
    onMouseUpCapture(event: MouseEvent<HTMLDivElement>) {
      if (opening.current.isHeldBack) event.stopPropagation()
    },
  }
}
