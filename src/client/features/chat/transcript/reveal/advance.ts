/** How much of a text is revealed, in UTF-16 units, and the current speed in units per second. */
export type RevealState = { shown: number; velocity: number }

export const SLOWEST_PACE = 90
/** Text that has arrived but isn't shown yet appears within about this time, however fast it streams. */
const STREAMING_LAG_MS = 600
const FINISHED_LAG_MS = 300
/** How slowly the speed adapts to the wanted one. */
const EASE_MS = 200

/** Advances a reveal by one tick, towards a text of `length` units. */
export function advance(state: RevealState, length: number, dtMs: number, isStreaming: boolean): RevealState {
  const { shown, velocity } = state
  const backlog = length - shown
  if (backlog <= 0 || dtMs <= 0) return { shown: Math.min(shown, length), velocity }
  const wanted = Math.max(SLOWEST_PACE, (backlog * 1000) / (isStreaming ? STREAMING_LAG_MS : FINISHED_LAG_MS))
  // A finished reply never slows down towards its end.
  const keepsPace = !isStreaming && wanted < velocity
  const pace = keepsPace ? velocity : velocity + (wanted - velocity) * (1 - Math.exp(-dtMs / EASE_MS))
  return { shown: Math.min(length, shown + (pace * dtMs) / 1000), velocity: pace }
}
