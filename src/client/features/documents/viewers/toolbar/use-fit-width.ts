import { useLayoutEffect, useState } from 'react'
import { MAX_ZOOM, MIN_ZOOM } from '../../../../common/pictures/zoom-controls.tsx'

/** The part of the container's width that stays free beside a page. */
export const GUTTER = 32

/** In a container so narrow that pages would be smaller than this, they get the whole width, and what is beside them is scrolled to. */
const MIN_ZOOM_BESIDE = 0.6

/** Wider than this, a fitted page would be too large to read. */
export const MAX_FIT_ZOOM = 1.5

type Fit = {
  /** The width that something beside the pages takes at any zoom. */
  beside?: number
  container: HTMLElement | null
  /** A page's width at 100 %. */
  pageWidth: number
}

/** The zoom at which a page fills its container. Follows the container's width. */
export function useFitWidth({ beside = 0, container, pageWidth }: Fit): number {
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    if (!container) return undefined
    const measure = () => setWidth(container.clientWidth)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(container)
    return () => observer.disconnect()
  }, [container])
  if (width <= 0 || pageWidth <= 0) return 1
  const zoomBeside = (width - GUTTER - beside) / pageWidth
  return Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoomBeside < MIN_ZOOM_BESIDE ? (width - GUTTER) / pageWidth : zoomBeside))
}
