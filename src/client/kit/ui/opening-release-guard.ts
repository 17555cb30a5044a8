import { useEffect, useRef, type MouseEvent, type PointerEvent } from 'react'

const OPENING_RELEASE_MS = 400

export type PanelPointerHandlers = {
  onPointerDownCapture?: (event: PointerEvent<HTMLDivElement>) => void
  onPointerUpCapture?: (event: PointerEvent<HTMLDivElement>) => void
}

/**
 * Prevents the release of the right click that opened a menu from choosing an item. If there isn't enough space, the menu opens on the
 * other side of the pointer, and the release would hit an item, possibly "Delete". Call this in a component that is mounted with the menu's
 * panel, and spread the result onto the panel.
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
      // Uses the time of the event, because a busy window handles it late.
      const isHeldBack = !wasPressedInside && event.timeStamp - at < OPENING_RELEASE_MS
      opening.current.isHeldBack = isHeldBack
      if (isHeldBack) event.stopPropagation()
      else onPointerUpCapture?.(event)
    },
    /** Items are chosen by the mouse event that follows the pointer event. */
    onMouseUpCapture(event: MouseEvent<HTMLDivElement>) {
      if (opening.current.isHeldBack) event.stopPropagation()
    },
  }
}
