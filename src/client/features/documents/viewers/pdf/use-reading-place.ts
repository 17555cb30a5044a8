import { useScrollCapability } from '@embedpdf/plugin-scroll/react'
import { useEffect, type RefObject } from 'react'

/** In the page's own units, so that it holds at any zoom. */
export type ReadingPlace = { pageNumber: number; y: number }

/** Opens the next version of a file at the place where the person was reading the previous one. */
export function useReadingPlace({ documentId, placeRef }: { documentId: string; placeRef: RefObject<ReadingPlace | undefined> }): void {
  const { provides: scroll } = useScrollCapability()
  useEffect(() => {
    if (!scroll) return undefined
    const before = placeRef.current
    const endReady = scroll.onLayoutReady((ready) => {
      if (ready.documentId !== documentId || !ready.isInitial || !before) return
      const pageNumber = Math.min(before.pageNumber, ready.totalPages)
      scroll.forDocument(documentId).scrollToPage({ behavior: 'instant', pageCoordinates: { x: 0, y: before.y }, pageNumber })
    })
    const endScroll = scroll.onScroll(({ documentId: scrolled, metrics }) => {
      const first = metrics.pageVisibilityMetrics[0]
      if (scrolled === documentId && first) placeRef.current = { pageNumber: first.pageNumber, y: first.original.pageY }
    })
    return () => {
      endReady()
      endScroll()
    }
  }, [documentId, placeRef, scroll])
}
