import { useEffect, useState, type ComponentType } from 'react'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'
import { HeldView } from '../states/held-view.tsx'
import { loadEngine, onEngineEnd } from './load-engine.ts'
import type { PdfDocumentProps } from './pdf-document.tsx'

/** A PDF with its toolbar and its pages. The file's next version has another address, and replaces the one shown. */
export const PdfViewer = ({ url }: { url: string }) => (
  <div className="size-full" data-slot="pdf-viewer">
    <HeldView>
      <PdfEngineView url={url} />
    </HeldView>
  </div>
)

/** The framework and its engine are large, so they are loaded only when a window opens its first PDF. */
function PdfEngineView({ url }: { url: string }) {
  const [loaded, setLoaded] = useState<{ Document: ComponentType<PdfDocumentProps>; engine: PdfDocumentProps['engine'] }>()
  const [error, setError] = useState<Error>()
  useEffect(() => {
    let isGone = false
    const endListening = onEngineEnd(setError)
    Promise.all([loadEngine(), import('./pdf-document.tsx')]).then(
      ([engine, { PdfFramework }]) => isGone || setLoaded({ Document: PdfFramework, engine }),
      (reason: unknown) => isGone || setError(reason instanceof Error ? reason : new Error(String(reason))),
    )
    return () => {
      isGone = true
      endListening()
    }
  }, [])
  if (error) throw error
  return loaded ? <loaded.Document engine={loaded.engine} url={url} /> : <FileLoading />
}
