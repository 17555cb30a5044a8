/** A page that disappears this often within this time would disappear every time. */
const AUTO_OPENS = 3
const AUTO_OPEN_WINDOW_MS = 30_000

/** Adds `now` to the times at which a page was opened automatically. Returns undefined if it shouldn't be opened again. */
export function withAutoOpen(times: readonly number[], now: number): number[] | undefined {
  const recent = times.filter((time) => now - time < AUTO_OPEN_WINDOW_MS)
  return recent.length < AUTO_OPENS ? [...recent, now] : undefined
}
