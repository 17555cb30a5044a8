import { isDeepStrictEqual } from 'node:util'

/** Calls back at every change until the answered function is called. */
export type Subscribe = (onChange: () => void) => () => void

/**
 * The current value at once, and again after changes: how `live` procedures are built. Listening
 * begins before the first reading, and however many changes come while a reading is under way or
 * handed on, one fresh reading follows them all.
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

/** The same sequence without readings equal to the one sent before. */
export async function* distinct<Value>(values: AsyncIterable<Value>): AsyncGenerator<Value, void, void> {
  let last: { value: Value } | undefined
  for await (const value of values) {
    if (last && isDeepStrictEqual(last.value, value)) continue
    last = { value }
    yield value
  }
}
