import { useScrollCapability } from '@embedpdf/plugin-scroll/react'
import { useZoomCapability, type ZoomLevel } from '@embedpdf/plugin-zoom/react'
import { useEffect, useState } from 'react'
import type { KeptReading } from '../../../../common/tabs/places/left-place.ts'

/** The space around the pages. */
export const VIEWPORT_GAP_PX = 16

/** `y` is in the page's own units, so that it holds at any zoom. */
export type ReadingPlace = { pageNumber: number; y: number; zoom?: ZoomLevel }

/** Opens the next version of a file at the place and the zoom at which the person was reading the previous one. Returns whether it is there. */
export function useReadingPlace({ documentId, place }: { documentId: string; place: KeptReading<ReadingPlace> }): boolean {
  const { provides: scroll } = useScrollCapability()
  const { provides: zoom } = useZoomCapability()
  const [isBack, setBack] = useState(false)
  useEffect(() => {
    if (!scroll || !zoom) return undefined
    const before = place.get()
    const endReady = scroll.onLayoutReady((ready) => {
      if (ready.documentId !== documentId) return
      setBack(true)
      if (!ready.isInitial || !before) return
      if (before.zoom !== undefined) zoom.forDocument(documentId).requestZoom(before.zoom)
      const pageNumber = Math.min(before.pageNumber, ready.totalPages)
      // The framework adds the gap to the place on the page.
      const y = before.y - VIEWPORT_GAP_PX / zoom.forDocument(documentId).getState().currentZoomLevel
      scroll.forDocument(documentId).scrollToPage({ behavior: 'instant', pageCoordinates: { x: 0, y }, pageNumber })
    })
    const endScroll = scroll.onScroll(({ documentId: scrolled, metrics }) => {
      const first = metrics.pageVisibilityMetrics[0]
      if (scrolled !== documentId || !first) return
      place.set({ pageNumber: first.pageNumber, y: first.original.pageY, zoom: zoom.forDocument(documentId).getState().zoomLevel })
    })
    return () => {
      endReady()
      endScroll()
    }
  }, [documentId, place, scroll, zoom])
  return isBack
}
