import { createPluginRegistration } from '@embedpdf/core'
import { EmbedPDF, useDocumentState } from '@embedpdf/core/react'
import type { PdfEngine } from '@embedpdf/engines'
import { PdfErrorCode, type PdfErrorReason, type TaskError } from '@embedpdf/models'
import { DocumentManagerPluginPackage, useActiveDocument, useDocumentManagerCapability } from '@embedpdf/plugin-document-manager/react'
import { InteractionManagerPluginPackage } from '@embedpdf/plugin-interaction-manager/react'
import { RenderPluginPackage } from '@embedpdf/plugin-render/react'
import { ScrollPluginPackage } from '@embedpdf/plugin-scroll/react'
import { SearchPluginPackage } from '@embedpdf/plugin-search/react'
import { SelectionPluginPackage } from '@embedpdf/plugin-selection/react'
import { ThumbnailPluginPackage } from '@embedpdf/plugin-thumbnail/react'
import { TilingPluginPackage } from '@embedpdf/plugin-tiling/react'
import { ViewportPluginPackage } from '@embedpdf/plugin-viewport/react'
import { ZoomMode, ZoomPluginPackage } from '@embedpdf/plugin-zoom/react'
import { useEffect, useState } from 'react'
import { useKeptReading } from '../../../../common/tabs/places/left-place.ts'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'
import { MAX_ZOOM, MIN_ZOOM } from '../../../../common/pictures/zoom-controls.tsx'
import { HeldView } from '../states/held-view.tsx'
import { PdfDocumentView } from './pdf-document-view.tsx'
import { useFullSize, VIEWPORT_GAP_PX, type ReadingPlace } from './use-reading-place.ts'
import { PdfOpenError } from '../states/viewer-errors.ts'

/** `fullSize` is the framework's zoom at 100 %. */
const pluginsFor = (fullSize: number) => [
  createPluginRegistration(DocumentManagerPluginPackage),
  createPluginRegistration(InteractionManagerPluginPackage),
  // Without these, a filled-in form looks empty, and notes and highlights are missing.
  createPluginRegistration(RenderPluginPackage, { withAnnotations: true, withForms: true }),
  createPluginRegistration(TilingPluginPackage, { tileSize: 768, overlapPx: 5, extraRings: 0 }),
  createPluginRegistration(ScrollPluginPackage, { defaultPageGap: 12 }),
  createPluginRegistration(ViewportPluginPackage, { viewportGap: VIEWPORT_GAP_PX }),
  createPluginRegistration(ZoomPluginPackage, {
    defaultZoomLevel: ZoomMode.FitWidth,
    minZoom: MIN_ZOOM * fullSize,
    maxZoom: MAX_ZOOM * fullSize,
  }),
  createPluginRegistration(SearchPluginPackage),
  createPluginRegistration(SelectionPluginPackage),
  createPluginRegistration(ThumbnailPluginPackage, {
    width: 88,
    gap: 4,
    imagePadding: 6,
    labelHeight: 18,
    paddingY: 8,
    scrollBehavior: 'instant',
  }),
]

export type PdfDocumentProps = { engine: PdfEngine<Blob>; url: string }

export function PdfFramework({ engine, url }: PdfDocumentProps) {
  const fullSize = useFullSize()
  const [plugins] = useState(() => pluginsFor(fullSize))
  return (
    <EmbedPDF engine={engine} plugins={plugins}>
      {({ pluginsReady }) => (pluginsReady ? <PdfDocument engine={engine} url={url} /> : <FileLoading />)}
    </EmbedPDF>
  )
}

/** Opens the file at `url`. The previous file stays visible until this one is open, and is then closed. */
function PdfDocument({ engine, url }: PdfDocumentProps) {
  const { provides: manager } = useDocumentManagerCapability()
  const [failure, setFailure] = useState<{ error: TaskError<PdfErrorReason>; url: string }>()
  const { activeDocumentId } = useActiveDocument()
  const place = useKeptReading<ReadingPlace>()
  const [isRailOpen, setRailOpen] = useState(false)
  const state = useDocumentState(activeDocumentId ?? '')

  useEffect(() => {
    if (!manager) return undefined
    let isOver = false
    const before = manager.getOpenDocuments().map(({ id }) => id)
    const fail = (error: TaskError<PdfErrorReason>) => isOver || setFailure({ error, url })
    // Previous documents stay visible until this one is ready.
    const opening = { autoActivate: !before.length, mode: url.startsWith('blob:') ? 'full-fetch' : 'auto', url } as const
    manager.openDocumentUrl(opening).wait(({ task }) => {
      task.wait((document) => {
        // Once the viewer is gone, the framework may have forgotten a document that the engine still holds.
        if (isOver) {
          if (manager.isDocumentOpen(document.id)) manager.closeDocument(document.id)
          else engine.closeDocument(document)
          return
        }
        manager.setActiveDocument(document.id)
        for (const id of before) manager.closeDocument(id)
      }, fail)
    }, fail)
    return () => {
      isOver = true
    }
  }, [engine, manager, url])
  useEffect(() => () => void manager?.closeAllDocuments(), [manager])

  if (failure?.url === url) throw pdfOpenError(failure.error.reason)
  if (state?.status === 'error') throw pdfOpenError({ code: state.errorCode, message: state.errorDetails ?? state.error ?? '' })
  if (!activeDocumentId || state?.status !== 'loaded') return <FileLoading />
  if (state.document?.pageCount === 0) throw pdfOpenError({ code: PdfErrorCode.WrongFormat, message: 'It has no pages' })
  return (
    <HeldView key={activeDocumentId}>
      <PdfDocumentView documentId={activeDocumentId} isRailOpen={isRailOpen} onRailToggle={() => setRailOpen(!isRailOpen)} place={place} />
    </HeldView>
  )
}

/** Turns an engine's error into what it says about the file. */
function pdfOpenError({ code = PdfErrorCode.Unknown, message }: { code?: number; message: unknown }): PdfOpenError {
  const details = typeof message === 'string' ? message : JSON.stringify(message)
  return new PdfOpenError({ code, details, reason: reasonOf(code) })
}

function reasonOf(code: number): string {
  if (code === PdfErrorCode.Password) return 'password'
  return code === PdfErrorCode.WrongFormat ? 'not-a-pdf' : 'other'
}
