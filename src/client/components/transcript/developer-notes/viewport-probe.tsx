import { useLayoutEffect, useRef } from 'react'

/** Finds the viewport of the scroller that it is drawn in. */
export function ViewportProbe({ onFound }: { onFound: (viewport: HTMLElement) => void }) {
  const probe = useRef<HTMLSpanElement>(null)
  useLayoutEffect(() => {
    const viewport = probe.current?.closest<HTMLElement>('[data-slot="message-scroller-viewport"]')
    if (viewport) onFound(viewport)
  }, [onFound])
  return <span hidden ref={probe} />
}
