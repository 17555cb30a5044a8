/*
 * Mounts one office viewer at a time in a page that a test drives. Functions placed on `window`
 * write to an atom in jotai's default store, and the mounted component reads that atom to choose
 * the viewer and its address. Unmounting clears the atom.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { atom, getDefaultStore, useAtomValue } from 'jotai'
import { useEffect } from 'react'
import { captureTabView, restoreTabView } from '../../../common/tabs/places/tab-view.ts'
import { toast, Toaster } from '../../../kit/ui/toast/index.ts'
import { IWorkViewer } from './iwork/iwork-viewer.tsx'
import { PptxViewer } from './slides/pptx-viewer.tsx'
import { XlsxViewer } from './spreadsheet/xlsx-viewer.tsx'
import { describeViewerError, ViewerErrorContext } from './states/viewer-errors.ts'
import { ViewerSurface } from './states/viewer-surface.tsx'
import { DocxViewer } from './word/docx-viewer.tsx'

/**
 * The keys double as file extensions: kind `key` picks `IWorkViewer` and the filename `trip.key`.
 */
const VIEWERS = { docx: DocxViewer, key: IWorkViewer, pptx: PptxViewer, xlsx: XlsxViewer }
type Shown = { kind: keyof typeof VIEWERS; url: string }

/**
 * Outlives each mount, so cached queries carry over from one document to the next.
 */
const queries = new QueryClient()
const shownAtom = atom<Shown>()
Object.assign(window, {
  captureTabView,
  // Without an argument this closes the document. It reaches `Documents` only while no jotai
  // `Provider` above gives it another store.
  openDocument: (shown?: Shown) => getDefaultStore().set(shownAtom, shown),
  restoreTabView,
  toast,
})

/** A field and toasts of the app, next to any open document. */
export const BesideDocuments = () => (
  <>
    <div aria-label="Reply" contentEditable role="textbox" suppressContentEditableWarning tabIndex={0}>
      Words
    </div>
    <Toaster />
    <Documents />
  </>
)

/** An office document from an address that the test sets. */
export function Documents() {
  const shown = useAtomValue(shownAtom)
  // The next test starts without a document.
  useEffect(() => () => getDefaultStore().set(shownAtom, undefined), [])
  if (!shown) return <div />
  const { kind, url } = shown
  // Going from docx to xlsx remounts the surface through its `key`; another docx address changes
  // just `resetKey` and `url`.
  const Viewer = VIEWERS[kind]
  // A consumer reads the error where the fallback is rendered; a hook here would read the context
  // above `ViewerSurface`.
  const failed = <ViewerErrorContext.Consumer>{(error) => <p role="alert">{describeViewerError(error)}</p>}</ViewerErrorContext.Consumer>
  return (
    <QueryClientProvider client={queries}>
      <div className="absolute inset-0" data-find-surface="">
        <ViewerSurface fallback={failed} key={kind} resetKey={url}>
          <Viewer filename={`trip.${kind}`} url={url} />
        </ViewerSurface>
      </div>
    </QueryClientProvider>
  )
}
