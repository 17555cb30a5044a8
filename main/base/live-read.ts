import { isDeepStrictEqual } from 'node:util'

/** Calls `onChange` at every change, until the returned function is called. */
export type Subscribe = (onChange: () => void) => () => void

/**
 * Yields the current value at once and again after changes. `live` procedures are built with this. It subscribes before the first reading,
 * so no change is missed. Changes that arrive while a value is being read or delivered lead to a single new reading.
 */
export async function* liveRead<Value>(options: {
  changes: Subscribe[]
  read: () => Value | Promise<Value>
  signal?: AbortSignal
}): AsyncGenerator<Value, void, void> {
  const { changes, read, signal } = options
  let changed = true
  let wake = () => {}
  const told = () => {
    changed = true
    wake()
  }
  const stops = changes.map((subscribe) => subscribe(told))
  const end = () => wake()
  signal?.addEventListener('abort', end, { once: true })
  try {
    while (!signal?.aborted) {
      if (!changed) {
        await new Promise<void>((resolve) => {
          wake = resolve
        })
        continue
      }
      changed = false
      const value = await read()
      if (signal?.aborted) return
      yield value
    }
  } finally {
    signal?.removeEventListener('abort', end)
    for (const stop of stops) stop()
  }
}

/** Skips values that equal the previous one. */
export async function* distinct<Value>(values: AsyncIterable<Value>): AsyncGenerator<Value, void, void> {
  let last: { value: Value } | undefined
  for await (const value of values) {
    if (last && isDeepStrictEqual(last.value, value)) continue
    last = { value }
    yield value
  }
}
