import { startTransition, useEffect, useEffectEvent, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'

/**
 * Renders something once while the browser is idle, outside of the page, and removes it again. The browser compiles code when it first
 * runs, so this makes the real rendering after a click faster.
 */
export function Rehearsal({ children }: { children: ReactNode }) {
  const [place, setPlace] = useState<HTMLElement>()
  useEffect(() => {
    const asked = requestIdleCallback(() => startTransition(() => setPlace(document.createElement('div'))))
    return () => cancelIdleCallback(asked)
  }, [])
  return place && createPortal(<Drawn onDrawn={() => setPlace(undefined)}>{children}</Drawn>, place)
}

function Drawn({ children, onDrawn }: { children: ReactNode; onDrawn: () => void }) {
  const tell = useEffectEvent(onDrawn)
  useEffect(() => tell(), [])
  return children
}
