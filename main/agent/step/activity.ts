import { fetchAtAnyPace } from '../../providers/proxy/fetch-at-any-pace.ts'

const ACTIVITY_INTERVAL_MS = 1000

type Fetch = typeof globalThis.fetch
export type SilenceWatch = { heard: () => void; stop: () => void }

const SILENCE_PIECES = 10

/**
 * Tells of a silence of `ms`, or a little more. It is counted in pieces: some systems' timers go on while the computer sleeps, in which
 * nobody can be heard, and of that time only one piece counts.
 */
export function watchSilence(ms: number, onSilence: () => void): SilenceWatch {
  let pieces = 0
  const timer = setInterval(() => {
    // The first may have begun before the last word.
    if (++pieces > SILENCE_PIECES) onSilence()
  }, ms / SILENCE_PIECES).unref()
  return { heard: () => void (pieces = 0), stop: () => clearInterval(timer) }
}

/**
 * Fetches as `fetch` does, and tells of the bytes of an answer as they come, at most once a second. A
 * provider that holds a request in its queue sends comments that no part of the reply shows.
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
