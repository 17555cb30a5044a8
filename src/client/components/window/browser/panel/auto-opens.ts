/** A page that goes away so often within this time goes away each time that it is opened. */
const AUTO_OPENS = 3
const AUTO_OPEN_WINDOW_MS = 30_000

/** The times at which a page was opened by itself, with now; nothing when it is to be left alone. */
export function withAutoOpen(times: readonly number[], now: number): number[] | undefined {
  const recent = times.filter((time) => now - time < AUTO_OPEN_WINDOW_MS)
  return recent.length < AUTO_OPENS ? [...recent, now] : undefined
}
