import { abortedOrAfter } from './abortable.ts'

/** Limits how often a value is read: a call waits until the last reading is at least this old. */
export function atMostEvery<Value>(ms: number, read: () => Promise<Value>, signal: AbortSignal | undefined): () => Promise<Value> {
  let next = 0
  return async () => {
    const wait = next - performance.now()
    if (wait > 0) await abortedOrAfter(signal, wait)
    next = performance.now() + ms
    return read()
  }
}
