/**
 * A feed that holds what it hears until it is pulled, so that a slow reader has no backlog. It listens from this call on: a reader that
 * makes it before its first read misses nothing. Ends with `signal` or with its reader, and drops what is still held.
 */
export function heldFeed<Batch>({
  listen,
  signal,
  take,
}: {
  /** Begins to listen, and answers what ends that. `wake` is called whenever something is newly held. */
  listen: (wake: () => void) => () => void
  signal?: AbortSignal
  /** Hands over all that is held; nothing while there is nothing to tell. */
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
