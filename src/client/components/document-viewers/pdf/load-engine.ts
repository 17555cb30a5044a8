import type { PdfEngine } from '@embedpdf/engines'

let loading: Promise<PdfEngine<Blob>> | undefined
const listeners = new Set<(error: Error) => void>()

/** The window's PDF engine, which all its viewers share. One that failed to start, or has stopped, is not kept: the next PDF has another. */
export function loadEngine(): Promise<PdfEngine<Blob>> {
  if (loading) return loading
  const forget = () => {
    if (loading === started) loading = undefined
  }
  const started = import('./create-pdf-engine.ts').then(({ createPdfEngine }) =>
    createPdfEngine((error) => {
      forget()
      for (const listener of listeners) listener(error)
    }),
  )
  loading = started
  started.catch(forget)
  return started
}

/** Tells a viewer that the engine it draws with has stopped. Answers how to stop listening. */
export function onEngineEnd(listener: (error: Error) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
