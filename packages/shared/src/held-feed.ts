/**
 * A feed that keeps its news until it is pulled, so that a slow reader has no backlog. It listens from this call on, so a reader that
 * creates it before its first read misses nothing. Ends with `signal` or with its reader, and drops whatever is still held.
 */
export function heldFeed<Batch>({
  listen,
  signal,
  take,
}: {
  /** Starts listening and returns a function that stops it. Calls `wake` whenever there is something new. */
  listen: (wake: () => void) => () => void
  signal?: AbortSignal
  /** Returns everything that is held, or undefined if there is no news. */
  take: () => Batch | undefined
}): AsyncIterableIterator<Batch, void, void> {
  let isOver = false
  let news = Promise.withResolvers<void>()
  const wake = () => {
    news.resolve()
    news = Promise.withResolvers()
  }
  const stop = signal?.aborted ? () => {} : listen(wake)
  const end = () => {
    isOver = true
    stop()
    signal?.removeEventListener('abort', end)
    wake()
  }
  if (signal?.aborted) end()
  else signal?.addEventListener('abort', end, { once: true })

  return {
    async next() {
      while (!isOver) {
        const batch = take()
        if (batch !== undefined) return { done: false, value: batch }
        await news.promise
      }
      return { done: true, value: undefined }
    },
    return() {
      end()
      return Promise.resolve({ done: true, value: undefined })
    },
    [Symbol.asyncIterator]() {
      return this
    },
  }
}
