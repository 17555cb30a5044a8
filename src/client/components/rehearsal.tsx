import { startTransition, useEffect, useEffectEvent, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'

/**
 * Draws something once in an idle moment, outside the page, and lets it go again. The browser compiles code when it first runs, so what
 * then opens at a press does not keep the person waiting for that.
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
