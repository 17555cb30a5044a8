/** Settles when the signal aborts or the time is over, whichever comes first. */
export function abortedOrAfter(signal: AbortSignal | undefined, ms?: number): Promise<void> {
  return new Promise((resolve) => {
    if (signal?.aborted) return resolve()
    let timer: NodeJS.Timeout | undefined
    const done = () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', done)
      resolve()
    }
    if (ms !== undefined) timer = setTimeout(done, ms).unref()
    signal?.addEventListener('abort', done)
  })
}
