// Small tools for readings that follow several sources of change at once.

/** Yields what several streams yield, as it comes, and ends when all of them have. The failure of one is thrown. */
export async function* mergeGenerators<Value>(...sources: AsyncGenerator<Value, void, void>[]): AsyncGenerator<Value, void, void> {
  const arrived: { source: AsyncGenerator<Value, void, void>; result: IteratorResult<Value, void> }[] = []
  let failed: { error: unknown } | undefined
  let wake = () => {}
  // A source is asked for more only once its last value was taken, so that what it gathers meanwhile comes together.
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
    // Not waited for: a stream that waits for its next value closes only once that came.
    for (const source of sources) source.return().catch(() => {})
  }
}

/** Fires once for however many events came since its reader last came back. */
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

/** The longest wait that the platform's timers keep. */
const MAX_TIMER_MS = 2 ** 31 - 1

/** Fires at a moment that can be set anew, for readings that change at a time they can name. */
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
    /** In milliseconds of the wall clock. It takes the place of the moment set before; with nothing it only calls that off. */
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

/** Waits until the function that `keep` is handed is called. */
export const woken = (keep: (wake: () => void) => void) => new Promise<void>((resolve) => keep(resolve))
