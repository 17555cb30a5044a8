import { GlobalPointerProvider } from '@embedpdf/plugin-interaction-manager/react'
import { Scroller, useScroll } from '@embedpdf/plugin-scroll/react'
import { useSelectionCapability } from '@embedpdf/plugin-selection/react'
import { Viewport } from '@embedpdf/plugin-viewport/react'
import { useZoom, ZoomGestureWrapper, ZoomMode } from '@embedpdf/plugin-zoom/react'
import { useCallback, useState, type KeyboardEvent, type RefObject } from 'react'
import { commandKeyHeld } from '../../../../shared/os-conventions.ts'
import { useCopyShortcut } from '../../../hooks/use-copy-shortcut.ts'
import { toast } from '../../ui/toast/index.ts'
import { ViewerPageControl, ViewerRailToggle, ViewerToolbar, ViewerToolbarSpacer } from '../toolbar/viewer-toolbar.tsx'
import { ViewerZoomControl } from '../toolbar/zoom-controls.tsx'
import { PdfFind } from './pdf-find.tsx'
import { PdfPage } from './pdf-page.tsx'
import { PdfThumbnailRail } from './pdf-thumbnail-rail.tsx'
import { usePdfAsks } from './use-pdf-asks.ts'
import { useWholeText } from './use-whole-text.ts'
import { useReadingPlace, type ReadingPlace } from './use-reading-place.ts'

/** The framework holds the letters of so many pages, and forgets those of others. All of a longer document is selected without it. */
const MAX_SELECTED_PAGES = 50

type PdfDocumentViewProps = { documentId: string; placeRef: RefObject<ReadingPlace | undefined> }

/** An open document: its toolbar, the column of its pages, and the pages. */
export function PdfDocumentView({ documentId, placeRef }: PdfDocumentViewProps) {
  const [isRailOpen, setRailOpen] = useState(false)
  const [pages, setPages] = useState<HTMLElement | null>(null)
  const { state: scroll } = useScroll(documentId)
  const { provides: zoom, state: zoomState } = useZoom(documentId)
  const { provides: selection } = useSelectionCapability()
  const [isWhole, setWhole] = useState(false)
  const wholeText = useWholeText(documentId)
  const canCopy = useCallback(() => isWhole || Boolean(selection?.getState(documentId).selection), [documentId, isWhole, selection])
  const onCopy = useCallback(() => {
    if (isWhole)
      // The browser takes what comes long after the press only where it was promised by it.
      navigator.clipboard
        .write([new ClipboardItem({ 'text/plain': wholeText() })])
        .catch((cause: unknown) => toast.error('Couldn’t copy from this PDF', { cause }))
    else if (canCopy()) selection?.copyToClipboard(documentId)
    return canCopy()
  }, [canCopy, documentId, isWhole, selection, wholeText])
  useCopyShortcut({ canCopy, container: pages, onCopy })
  const selectAll = (event: KeyboardEvent) => {
    if (!commandKeyHeld(event) || event.altKey || event.shiftKey || event.key.toLowerCase() !== 'a') return
    event.preventDefault()
    if (scroll.totalPages > MAX_SELECTED_PAGES) {
      selection?.clear(documentId)
      setWhole(true)
      return
    }
    // The framework ends it with the last page's last letter.
    const end = { page: scroll.totalPages - 1, index: Number.MAX_SAFE_INTEGER }
    selection?.setSelection({ start: { page: 0, index: 0 }, end }, documentId)
  }
  useReadingPlace({ documentId, placeRef })
  usePdfAsks(documentId, pages)
  return (
    <div className="flex size-full flex-col">
      <ViewerToolbar>
        <ViewerRailToggle onToggle={() => setRailOpen(!isRailOpen)} open={isRailOpen} />
        <ViewerPageControl count={scroll.totalPages} page={scroll.currentPage} />
        <ViewerToolbarSpacer />
        <ViewerZoomControl
          isFit={zoomState.zoomLevel === ZoomMode.FitWidth}
          onFit={() => zoom?.requestZoom(ZoomMode.FitWidth)}
          onZoomChange={(level) => zoom?.requestZoom(level)}
          zoom={zoomState.currentZoomLevel}
        />
        <PdfFind documentId={documentId} />
      </ViewerToolbar>
      <div className="flex min-h-0 flex-1 bg-shell">
        {isRailOpen && <PdfThumbnailRail documentId={documentId} />}
        <div
          aria-label="Pages"
          className="group/pages relative min-w-0 flex-1 outline-none"
          data-whole={isWhole || undefined}
          onKeyDown={selectAll}
          onPointerDownCapture={(event) => {
            event.currentTarget.focus({ preventScroll: true })
            // The framework would give up what is selected, which the menu of a right click is about.
            if (event.button === 2) event.stopPropagation()
            else setWhole(false)
          }}
          ref={setPages}
          role="region"
          tabIndex={-1}
        >
          <GlobalPointerProvider documentId={documentId}>
            <Viewport documentId={documentId} tabIndex={0}>
              <ZoomGestureWrapper documentId={documentId}>
                <Scroller documentId={documentId} renderPage={(page) => <PdfPage documentId={documentId} page={page} />} />
              </ZoomGestureWrapper>
            </Viewport>
          </GlobalPointerProvider>
        </div>
      </div>
    </div>
  )
}
