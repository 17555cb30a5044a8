const RECONNECT_DELAY_MS = 500

export type FollowedStream<Value> = {
  subscribe: (signal: AbortSignal) => Promise<AsyncIterable<Value>>
  take: (value: Value) => void
  signal: AbortSignal
  /** Called whenever the stream breaks, but not when `signal` ends it. */
  onFailure?: (error: unknown) => void
  reconnectDelayMs?: number
}

/** Reads a stream of the main process until `signal` aborts, and subscribes again when it breaks. */
export async function followStream<Value>(stream: FollowedStream<Value>): Promise<void> {
  const { subscribe, take, signal, onFailure, reconnectDelayMs = RECONNECT_DELAY_MS } = stream
  while (!signal.aborted) {
    try {
      for await (const value of await subscribe(signal)) take(value)
    } catch (error) {
      if (!signal.aborted) onFailure?.(error)
    }
    await passed(reconnectDelayMs, signal)
  }
}

function passed(delayMs: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal.aborted) return resolve()
    const finish = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', finish)
      resolve()
    }
    const timer = setTimeout(finish, delayMs)
    signal.addEventListener('abort', finish)
  })
}
