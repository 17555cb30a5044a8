/** Named topics, each with its own type of payload. */
export type Publisher<Topics extends object> = {
  publish<Topic extends keyof Topics>(topic: Topic, payload: Topics[Topic]): void
  /** Calls back on each publication. Returns a function that ends the subscription. */
  subscribe<Topic extends keyof Topics>(topic: Topic, callback: (payload: Topics[Topic]) => void): () => void
  /** Streams the payloads published from this call on, until the signal aborts. */
  subscribe<Topic extends keyof Topics>(topic: Topic, signal: AbortSignal): AsyncGenerator<Topics[Topic], void, void>
}

type Callback = (payload: never) => void

/**
 * `publish` calls subscribers synchronously, in the order in which they subscribed. If one throws, the error goes to `onError` and the
 * others are still called.
 */
export function createPublisher<Topics extends object>(onError: (error: unknown, topic: string) => void): Publisher<Topics> {
  const callbacks = new Map<keyof Topics, Set<Callback>>()

  function listen(topic: keyof Topics, callback: Callback) {
    // The wrapper makes each subscription separate, even if two pass the same function.
    const own: Callback = (payload) => callback(payload)
    const held = callbacks.get(topic) ?? new Set()
    callbacks.set(topic, held.add(own))
    return () => {
      held.delete(own)
      if (!held.size && callbacks.get(topic) === held) callbacks.delete(topic)
    }
  }

  function subscribe(topic: keyof Topics, to: Callback | AbortSignal) {
    return typeof to === 'function' ? listen(topic, to) : streamOf((callback) => listen(topic, callback), to)
  }

  return {
    publish(topic, payload) {
      // Iterate over a copy: a callback that subscribes again should only get later publications.
      for (const callback of Array.from(callbacks.get(topic) ?? [])) {
        try {
          callback(payload as never)
        } catch (error) {
          onError(error, String(topic))
        }
      }
    },
    subscribe: subscribe as Publisher<Topics>['subscribe'],
  }
}

/** Listening begins with the call, not with the first `next`, so nothing published in between is lost. */
function streamOf<Payload>(listen: (callback: (payload: Payload) => void) => () => void, signal: AbortSignal) {
  const waiting: Payload[] = []
  let wake = () => {}
  let ended = signal.aborted
  const stop = ended
    ? () => {}
    : listen((payload) => {
        waiting.push(payload)
        wake()
      })
  const end = () => {
    ended = true
    stop()
    wake()
  }
  signal.addEventListener('abort', end, { once: true })
  const stream = (async function* () {
    try {
      while (!ended) {
        if (waiting.length) yield waiting.shift()!
        else
          await new Promise<void>((resolve) => {
            wake = resolve
          })
      }
    } finally {
      stop()
      signal.removeEventListener('abort', end)
    }
  })()
  // A generator that was never read doesn't run its `finally`, so stop listening here too.
  const close = stream.return.bind(stream)
  stream.return = (value) => {
    end()
    return close(value)
  }
  return stream
}
