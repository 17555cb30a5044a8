import { fetchAtAnyPace } from '../../providers/proxy/fetch-at-any-pace.ts'

const ACTIVITY_INTERVAL_MS = 1000

type Fetch = typeof globalThis.fetch
export type SilenceWatch = { heard: () => void; stop: () => void }

const SILENCE_PIECES = 10

/**
 * Reports a silence of at least `ms`. The time is counted in pieces, because some systems' timers run on while the computer sleeps. A sleep
 * then counts as only one piece.
 */
export function watchSilence(ms: number, onSilence: () => void): SilenceWatch {
  let pieces = 0
  const timer = setInterval(() => {
    // The first piece may have begun before the last sign of life.
    if (++pieces > SILENCE_PIECES) onSilence()
  }, ms / SILENCE_PIECES).unref()
  return { heard: () => void (pieces = 0), stop: () => clearInterval(timer) }
}

/**
 * Works like `fetch`, and reports incoming bytes at most once a second. Providers that queue a request send comments that don't show up in
 * the reply.
 */
export function fetchWithActivity({
  onActivity,
  fetch = fetchAtAnyPace,
  now = Date.now,
}: {
  onActivity: () => void
  fetch?: Fetch
  now?: () => number
}): Fetch {
  return async (input, init) => {
    const response = await fetch(input, init)
    if (!response.body) return response
    let told = -Infinity
    const watched = new TransformStream<Uint8Array, Uint8Array>({
      transform(bytes, controller) {
        const at = now()
        if (at - told >= ACTIVITY_INTERVAL_MS) {
          told = at
          onActivity()
        }
        controller.enqueue(bytes)
      },
    })
    const { headers, status, statusText } = response
    return new Response(response.body.pipeThrough(watched), { headers, status, statusText })
  }
}
