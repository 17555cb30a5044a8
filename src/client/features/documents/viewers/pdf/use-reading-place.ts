import { useScrollCapability } from '@embedpdf/plugin-scroll/react'
import { useViewportCapability } from '@embedpdf/plugin-viewport/react'
import { useZoom, useZoomCapability } from '@embedpdf/plugin-zoom/react'
import { useContext, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { KeptReading } from '../../../../common/tabs/places/left-place.ts'
import { AppZoomContext } from '../../../../kit/hooks/use-app-zoom-style.ts'
import { MAX_FIT_ZOOM } from '../toolbar/use-fit-width.ts'

/** The space around the pages. */
export const VIEWPORT_GAP_PX = 16
/** An inch has 72 points, in which PDFs measure, and 96 pixels. */
const PIXELS_PER_POINT = 96 / 72
/** The framework rounds zooms. */
const ROUNDED = 0.002

/** The framework's zoom at 100 %. It includes the app's zoom, because the pages are drawn in the screen's own pixels. */
export const useFullSize = (): number => PIXELS_PER_POINT * useContext(AppZoomContext)

/** `y` is in the page's own units, so that it holds at any zoom. Without a zoom, pages fit the view. */
export type ReadingPlace = { pageNumber: number; y: number; zoom?: number | undefined }

/** Opens the next version of a file at the place and the zoom at which the person was reading the previous one. */
export function useReadingPlace({ documentId, place }: { documentId: string; place: KeptReading<ReadingPlace> }) {
  const { provides: scroll } = useScrollCapability()
  const { provides: viewport } = useViewportCapability()
  const { provides: zoom } = useZoomCapability()
  const { state } = useZoom(documentId)
  const fullSize = useFullSize()
  const [chosenZoom, setChosenZoom] = useState(() => place.get()?.zoom)
  const [isBack, setBack] = useState(false)
  const asked = useRef<number>(undefined)
  const applyZoom = useEffectEvent(() => {
    const width = viewport?.forDocument(documentId).getMetrics().clientWidth
    const pages = scroll?.forDocument(documentId).getSpreadPagesWithRotatedSize().flat() ?? []
    if (!width || !pages.length) return
    const fit = (width - 2 * VIEWPORT_GAP_PX) / Math.max(...pages.map(({ rotatedSize }) => rotatedSize.width))
    const next = chosenZoom === undefined ? Math.min(fit, MAX_FIT_ZOOM * fullSize) : chosenZoom * fullSize
    // Each request also scrolls, to where the framework last heard that the view is.
    if (next === asked.current) return
    asked.current = next
    // What is at the top of the view stays there.
    zoom?.forDocument(documentId).requestZoom(asked.current, { vx: width / 2, vy: 0 })
  })
  const noteZoom = useEffectEvent((newZoom: number) => {
    // The person has zoomed with the wheel or with two fingers.
    if (asked.current !== undefined && Math.abs(newZoom - asked.current) > ROUNDED) setChosenZoom(newZoom / fullSize)
  })
  const notePlace = useEffectEvent((at: ReadingPlace) => place.set({ ...at, zoom: chosenZoom }))
  useEffect(() => {
    if (isBack) applyZoom()
  }, [chosenZoom, fullSize, isBack])
  useEffect(() => {
    if (!scroll || !viewport || !zoom) return undefined
    const before = place.get()
    const stops = [
      scroll.onLayoutReady((ready) => {
        if (ready.documentId !== documentId) return
        setBack(true)
        if (!ready.isInitial) return
        applyZoom()
        if (!before) return
        const pageNumber = Math.min(before.pageNumber, ready.totalPages)
        // The framework adds the gap to the place on the page.
        const y = before.y - VIEWPORT_GAP_PX / zoom.forDocument(documentId).getState().currentZoomLevel
        scroll.forDocument(documentId).scrollToPage({ behavior: 'instant', pageCoordinates: { x: 0, y }, pageNumber })
      }),
      scroll.onScroll(({ documentId: scrolled, metrics }) => {
        const first = metrics.pageVisibilityMetrics[0]
        if (scrolled === documentId && first) notePlace({ pageNumber: first.pageNumber, y: first.original.pageY })
      }),
      viewport.onViewportResize(({ documentId: resized }) => resized === documentId && applyZoom()),
      zoom.onZoomChange(({ documentId: zoomed, newZoom }) => zoomed === documentId && noteZoom(newZoom)),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [documentId, place, scroll, viewport, zoom])
  return { isBack, isFit: chosenZoom === undefined, setChosenZoom, zoom: state.currentZoomLevel / fullSize }
}
