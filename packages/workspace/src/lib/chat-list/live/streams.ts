// Helpers for code that follows several sources of changes at once.

/** Merges several streams, yielding values as they arrive. Ends when all streams have ended, and throws if one fails. */
export async function* mergeGenerators<Value>(...sources: AsyncGenerator<Value, void, void>[]): AsyncGenerator<Value, void, void> {
  const arrived: { source: AsyncGenerator<Value, void, void>; result: IteratorResult<Value, void> }[] = []
  let failed: { error: unknown } | undefined
  let wake = () => {}
  // Ask a source for more only after its last value was taken. Whatever it gathers in the meantime then arrives together.
  const pull = (source: AsyncGenerator<Value, void, void>) =>
    source
      .next()
      .then(
        (result) => void arrived.push({ source, result }),
        (error: unknown) => {
          failed ??= { error }
        },
      )
      .then(() => wake())
  for (const source of sources) void pull(source)
  let open = sources.length
  try {
    while (open) {
      const next = arrived.shift()
      if (next) {
        const { result, source } = next
        if (result.done) open--
        else {
          yield result.value
          void pull(source)
        }
      } else if (failed) throw failed.error
      else await woken((resolve) => (wake = resolve))
    }
  } finally {
    // Don't wait for this: a stream that is waiting for its next value only closes once that arrives.
    for (const source of sources) source.return().catch(() => {})
  }
}

/** Yields once for all events that arrived since the last time. */
export async function* collapsed(source: AsyncIterable<unknown>): AsyncGenerator<void, void, void> {
  const events = source[Symbol.asyncIterator]()
  let isOwed = false
  let end: { error?: unknown } | undefined
  let wake = () => {}
  const drain = async () => {
    while (!(await events.next()).done) {
      isOwed = true
      wake()
    }
  }
  void drain()
    .then(
      () => (end = {}),
      (error: unknown) => (end = { error }),
    )
    .then(() => wake())
  try {
    for (;;) {
      if (isOwed) {
        isOwed = false
        yield
      } else if (!end) await woken((resolve) => (wake = resolve))
      else if ('error' in end) throw end.error
      else return
    }
  } finally {
    events.return?.().catch(() => {})
  }
}

/** The longest time that a timer can hold. */
const MAX_TIMER_MS = 2 ** 31 - 1

/** Yields at a time that can be changed. For readings that know when they will change next. */
export function atMoment(signal: AbortSignal) {
  let timer: NodeJS.Timeout | undefined
  let isDue = false
  let wake = () => {}
  const clear = () => {
    clearTimeout(timer)
    timer = undefined
  }
  signal.addEventListener(
    'abort',
    () => {
      clear()
      wake()
    },
    { once: true },
  )
  return {
    /** Sets the time in milliseconds since the epoch, replacing the one set before. Without a time, only cancels. */
    set(moment?: number) {
      clear()
      isDue = false
      const wait = moment === undefined ? Infinity : Math.max(0, moment - Date.now())
      if (signal.aborted || wait > MAX_TIMER_MS) return
      timer = setTimeout(() => {
        isDue = true
        wake()
      }, wait).unref()
    },
    async *fires(): AsyncGenerator<void, void, void> {
      while (!signal.aborted) {
        if (isDue) {
          isDue = false
          yield
        } else await woken((resolve) => (wake = resolve))
      }
    },
  }
}

/** Passes a function to `keep` and waits until it is called. */
export const woken = (keep: (wake: () => void) => void) => new Promise<void>((resolve) => keep(resolve))
