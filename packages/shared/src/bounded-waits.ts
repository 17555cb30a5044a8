// Waits for work of others, but not for ever. Only the wait ends: the work goes on, and what still comes of it, a failure included,
// is nobody's any more.

/** What a timer holds; a longer limit is none. */
const MAX_TIMER_MS = 2 ** 31 - 1

type Bounds = {
  /** Keeps the process from ending before the wait does. */
  ref?: boolean
}

/** What the work comes to, or what `onTimeout` says once the time is over: an error, thrown or answered, fails. */
export async function withinTimeout<Value, Late = undefined>(
  work: PromiseLike<Value>,
  milliseconds: number,
  onTimeout?: () => Late | Promise<Late>,
  { ref = false }: Bounds = {},
): Promise<Value | Exclude<Late, Error>> {
  const over = Promise.withResolvers<void>()
  const timer = milliseconds > MAX_TIMER_MS ? undefined : setTimeout(over.resolve, milliseconds)
  // In a page, a timer is a mere number.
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

/** The same where neither a failure nor a late answer matters: both answer nothing. */
export const settledWithin = <Value>(work: PromiseLike<Value>, milliseconds: number, bounds?: Bounds): Promise<Value | undefined> =>
  withinTimeout(
    work.then(undefined, () => undefined),
    milliseconds,
    undefined,
    bounds,
  )

/** What the work comes to, unless the signal aborts first: then what `onAbort` says, and without it a failure with the signal's reason. */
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
