import { abortedOrAfter } from './abortable.ts'

/** The same reading, which waits while the one before is younger than this. */
export function atMostEvery<Value>(ms: number, read: () => Promise<Value>, signal: AbortSignal | undefined): () => Promise<Value> {
  let next = 0
  return async () => {
    const wait = next - performance.now()
    if (wait > 0) await abortedOrAfter(signal, wait)
    next = performance.now() + ms
    return read()
  }
}
