import type { PdfEngine } from '@embedpdf/engines'

let loading: Promise<PdfEngine<Blob>> | undefined

/** The window's PDF engine, which all its viewers share. A failed start is not kept: the next PDF tries again. */
export function loadEngine(): Promise<PdfEngine<Blob>> {
  if (loading) return loading
  const started = import('./create-pdf-engine.ts').then(({ createPdfEngine }) => createPdfEngine())
  loading = started
  started.catch(() => {
    if (loading === started) loading = undefined
  })
  return started
}
