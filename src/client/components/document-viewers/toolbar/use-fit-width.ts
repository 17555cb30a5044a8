import { useLayoutEffect, useState } from 'react'
import { MAX_ZOOM, MIN_ZOOM } from './zoom-controls.tsx'

/** The part of the container's width that stays free beside a page. */
const GUTTER = 32

/** The zoom at which a page fills its container. `pageWidth` is its width at 100 %. Follows the container's width. */
export function useFitWidth({ container, pageWidth }: { container: HTMLElement | null; pageWidth: number }): number {
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    if (!container) return undefined
    const measure = () => setWidth(container.clientWidth)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(container)
    return () => observer.disconnect()
  }, [container])
  return width > 0 && pageWidth > 0 ? Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, (width - GUTTER) / pageWidth)) : 1
}
