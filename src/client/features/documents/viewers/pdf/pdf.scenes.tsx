import { atom, getDefaultStore, useAtomValue } from 'jotai'
import { Toaster } from '../../../../kit/ui/toast/index.ts'
import { ViewerSurface } from '../states/viewer-surface.tsx'
import { describeViewerError, ViewerErrorContext } from '../states/viewer-errors.ts'
import { PdfViewer } from './pdf-viewer.tsx'

const urlAtom = atom<string>()
Object.assign(window, { openPdf: (url: string) => getDefaultStore().set(urlAtom, url) })

/** A PDF from an address that the test serves. A new address is its next version. */
export function Pdfs() {
  const url = useAtomValue(urlAtom)
  const failed = <ViewerErrorContext.Consumer>{(error) => <p role="alert">{describeViewerError(error)}</p>}</ViewerErrorContext.Consumer>
  return (
    <div className="absolute inset-0" data-find-surface="">
      <Toaster />
      {url && (
        <ViewerSurface fallback={failed} resetKey={url}>
          <PdfViewer url={url} />
        </ViewerSurface>
      )}
    </div>
  )
}
