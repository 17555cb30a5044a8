import { useEffect, useRef, useState, type ComponentType } from 'react'
import { FileLoading } from '../states/file-loading.tsx'
import { loadEngine } from './load-engine.ts'
import type { PdfDocumentProps } from './pdf-document.tsx'
import { useHeldView } from './use-held-view.ts'

/** A PDF with its toolbar and its pages. The file's next version has another address, and takes the place of the one shown. */
export function PdfViewer({ url }: { url: string }) {
  const rootRef = useRef<HTMLDivElement>(null)
  const holdRef = useRef<HTMLDivElement>(null)
  useHeldView({ holdRef, rootRef })
  return (
    <div className="relative size-full overflow-hidden" data-slot="pdf-viewer" ref={rootRef}>
      <PdfEngineView url={url} />
      <div aria-hidden className="pointer-events-none absolute inset-0 z-10 empty:hidden" ref={holdRef} />
    </div>
  )
}

/** The framework and its engine are large: they are fetched for the first PDF of a window, and not before. */
function PdfEngineView({ url }: { url: string }) {
  const [loaded, setLoaded] = useState<{ Document: ComponentType<PdfDocumentProps>; engine: PdfDocumentProps['engine'] }>()
  const [error, setError] = useState<Error>()
  useEffect(() => {
    let isGone = false
    Promise.all([loadEngine(), import('./pdf-document.tsx')]).then(
      ([engine, { PdfFramework }]) => isGone || setLoaded({ Document: PdfFramework, engine }),
      (reason: unknown) => isGone || setError(reason instanceof Error ? reason : new Error(String(reason))),
    )
    return () => {
      isGone = true
    }
  }, [])
  if (error) throw error
  return loaded ? <loaded.Document engine={loaded.engine} url={url} /> : <FileLoading />
}
