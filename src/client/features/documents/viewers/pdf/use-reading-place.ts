import { useScrollCapability } from '@embedpdf/plugin-scroll/react'
import { useZoomCapability, type ZoomLevel } from '@embedpdf/plugin-zoom/react'
import { useEffect, type RefObject } from 'react'

/** `y` is in the page's own units, so that it holds at any zoom. */
export type ReadingPlace = { pageNumber: number; y: number; zoom?: ZoomLevel }

/** Opens the next version of a file at the place and the zoom at which the person was reading the previous one. */
export function useReadingPlace({ documentId, placeRef }: { documentId: string; placeRef: RefObject<ReadingPlace | undefined> }): void {
  const { provides: scroll } = useScrollCapability()
  const { provides: zoom } = useZoomCapability()
  useEffect(() => {
    if (!scroll || !zoom) return undefined
    const before = placeRef.current
    const endReady = scroll.onLayoutReady((ready) => {
      if (ready.documentId !== documentId || !ready.isInitial || !before) return
      if (before.zoom !== undefined) zoom.forDocument(documentId).requestZoom(before.zoom)
      const pageNumber = Math.min(before.pageNumber, ready.totalPages)
      scroll.forDocument(documentId).scrollToPage({ behavior: 'instant', pageCoordinates: { x: 0, y: before.y }, pageNumber })
    })
    const endScroll = scroll.onScroll(({ documentId: scrolled, metrics }) => {
      const first = metrics.pageVisibilityMetrics[0]
      if (scrolled !== documentId || !first) return
      placeRef.current = { pageNumber: first.pageNumber, y: first.original.pageY, zoom: zoom.forDocument(documentId).getState().zoomLevel }
    })
    return () => {
      endReady()
      endScroll()
    }
  }, [documentId, placeRef, scroll, zoom])
}
