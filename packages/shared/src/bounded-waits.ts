// Bounded waits for work that others do. Only the wait ends: the work continues, and its late result or failure is ignored.

/** The longest time that a timer can hold. A longer limit counts as none. */
const MAX_TIMER_MS = 2 ** 31 - 1

type Bounds = {
  /** Keeps the process alive until the wait is over. */
  ref?: boolean
}

/**
 * Returns the result of the work or, once the time is up, that of `onTimeout`. An error that `onTimeout` throws or returns makes the wait
 * fail.
 */
export async function withinTimeout<Value, Late = undefined>(
  work: PromiseLike<Value>,
  milliseconds: number,
  onTimeout?: () => Late | Promise<Late>,
  { ref = false }: Bounds = {},
): Promise<Value | Exclude<Late, Error>> {
  const over = Promise.withResolvers<void>()
  const timer = milliseconds > MAX_TIMER_MS ? undefined : setTimeout(over.resolve, milliseconds)
  // In a web page, a timer is just a number.
  if (!ref && typeof timer === 'object') timer.unref()
  const late = async () => {
    await over.promise
    const answer = await onTimeout?.()
    if (answer instanceof Error) throw answer
    return answer as Exclude<Late, Error>
  }
  try {
    return await Promise.race([work, late()])
  } finally {
    clearTimeout(timer)
  }
}

/** Like `withinTimeout`, but returns nothing if the work fails or is late. */
export const settledWithin = <Value>(work: PromiseLike<Value>, milliseconds: number, bounds?: Bounds): Promise<Value | undefined> =>
  withinTimeout(
    work.then(undefined, () => undefined),
    milliseconds,
    undefined,
    bounds,
  )

/**
 * Returns the result of the work. If the signal aborts first, returns that of `onAbort`, or throws the signal's reason if there is no
 * `onAbort`.
 */
export async function untilAborted<Value, Aborted = never>(
  work: PromiseLike<Value>,
  signal: AbortSignal | null | undefined,
  onAbort?: () => Aborted | Promise<Aborted>,
): Promise<Value | Aborted> {
  if (!signal) return work
  const aborted = Promise.withResolvers<Aborted>()
  const end = () => {
    const reason: unknown = signal.reason
    if (onAbort) aborted.resolve(onAbort())
    else aborted.reject(reason instanceof Error ? reason : new Error('The request was canceled.', { cause: reason }))
  }
  signal.addEventListener('abort', end, { once: true })
  if (signal.aborted) end()
  try {
    return await Promise.race([aborted.promise, work])
  } finally {
    signal.removeEventListener('abort', end)
  }
}
