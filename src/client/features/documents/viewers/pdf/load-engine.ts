import type { PdfEngine } from '@embedpdf/engines'

let loading: Promise<PdfEngine<Blob>> | undefined
const listeners = new Set<(error: Error) => void>()

/** The PDF engine that all viewers of a window share. If it fails to start or stops, the next PDF gets a new one. */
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

/** Calls `listener` when the engine has stopped. Returns a function that stops listening. */
export function onEngineEnd(listener: (error: Error) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
