/*
 * Times how long a document takes to show its first page, in the app's viewer or in the bare
 * library. The chosen side is mounted over the whole window, and a check for its kind runs once a
 * frame until the content is there. The timing function is put on the global object so that a
 * script can call it from outside the page. The component itself only shows that the scene has
 * loaded.
 */
import { DocxEditor } from '@eigenpal/docx-editor-react'
import { ReactPptxViewer } from '@extend-ai/react-pptx'
import { XlsxViewer as XlsxSheets } from '@extend-ai/react-xlsx'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useEffect, useState, type ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { loadEngine } from './pdf/load-engine.ts'
import { PdfViewer } from './pdf/pdf-viewer.tsx'
import { PptxViewer } from './slides/pptx-viewer.tsx'
import { XlsxViewer } from './spreadsheet/xlsx-viewer.tsx'
import { DocxViewer } from './word/docx-viewer.tsx'

type Kind = 'docx' | 'pdf' | 'pptx' | 'xlsx'

const VIEWERS: Readonly<Record<Kind, (url: string) => ReactNode>> = {
  docx: (url) => <DocxViewer url={url} />,
  pdf: (url) => <PdfViewer url={url} />,
  pptx: (url) => <PptxViewer url={url} />,
  xlsx: (url) => <XlsxViewer filename="bench.xlsx" url={url} />,
}
const LIBRARIES: Readonly<Record<Kind, (bytes: ArrayBuffer) => ReactNode>> = {
  docx: (bytes) => <DocxEditor documentBuffer={bytes} mode="viewing" readOnly showToolbar={false} />,
  pdf: (bytes) => <BarePdf bytes={bytes} />,
  pptx: (bytes) => <ReactPptxViewer height="100%" showThumbnails={false} showToolbar={false} source={new Uint8Array(bytes)} />,
  xlsx: (bytes) => <XlsxSheets file={bytes} height="100%" readOnly showDefaultToolbar={false} />,
}

/** The first page, drawn directly by the PDF engine. */
function BarePdf({ bytes }: { bytes: ArrayBuffer }) {
  const [picture, setPicture] = useState<string>()
  // An effect can't return a promise, so the steps run in an async function of their own.
  useEffect(() => {
    void (async () => {
      const engine = await loadEngine()
      const document = await engine.openDocumentBuffer({ content: bytes, id: crypto.randomUUID() }).toPromise()
      // The page is rendered to a blob before the document is closed, so the picture doesn't
      // depend on the open document.
      setPicture(URL.createObjectURL(await engine.renderPage(document, document.pages[0]).toPromise()))
      await engine.closeDocument(document).toPromise()
    })()
  }, [bytes])
  return picture && <img alt="" src={picture} />
}

/**
 * Looks for words of the first page inside the page elements, so that an empty frame doesn't count
 * as drawn.
 */
const hasWords = (selector: string) => () =>
  Array.from(document.querySelectorAll(selector)).some(({ textContent }) => textContent.includes('leaf 1'))
const IS_DRAWN: Readonly<Record<Kind, () => boolean>> = {
  docx: hasWords('[data-page-number]'),
  // The PDF page is a picture here. The minimum width keeps small images, such as icons, from
  // counting.
  pdf: () => Array.from(document.images).some(({ complete, naturalWidth }) => complete && naturalWidth > 100),
  pptx: hasWords('[data-rpv-slide-index]'),
  // The text on a canvas can't be searched, so the canvas itself has to do.
  xlsx: () => document.querySelector('canvas') !== null,
}

const frame = () => new Promise((resolve) => requestAnimationFrame(resolve))

/** Returns the time in milliseconds from requesting a document to the frame that shows its first page. */
async function timeToFirstPage(side: 'library' | 'viewer', kind: Kind, url: string): Promise<number> {
  const place = document.createElement('div')
  place.style.cssText = 'position: absolute; inset: 0; background: Canvas'
  document.body.append(place)
  const root = createRoot(place)
  // The clock starts before the fetch, so the library's time includes loading the file, as the
  // viewer's does.
  const began = performance.now()
  const shown = side === 'viewer' ? VIEWERS[kind](url) : LIBRARIES[kind](await (await fetch(url)).arrayBuffer())
  // A new client has an empty cache, so an earlier run can't shorten this one.
  root.render(<QueryClientProvider client={new QueryClient()}>{shown}</QueryClientProvider>)
  // Checked once a frame, so the result is no finer than the time between frames.
  while (!IS_DRAWN[kind]()) await frame()
  const took = performance.now() - began
  // The checks search the whole page. Anything left behind would make the next run of the same
  // kind end at once.
  root.unmount()
  place.remove()
  return took
}
Object.assign(globalThis, { timeToFirstPage })

export const Documents = () => <p>Ready</p>
