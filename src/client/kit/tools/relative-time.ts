import { displayLocale } from './display-locale.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
const WEEK_DAYS = 7

/** How often to update the text for a time, by its age. Older times are shown as a date, which doesn't change. */
const CADENCES = [
  { upToMs: HOUR_MS, everyMs: 15_000 },
  { upToMs: DAY_MS, everyMs: 5 * MINUTE_MS },
  { upToMs: (WEEK_DAYS + 1) * DAY_MS, everyMs: HOUR_MS },
]
export const relativeTickMs = (ageMs: number): number | undefined => CADENCES.find(({ upToMs }) => ageMs < upToMs)?.everyMs

const ago = new Intl.RelativeTimeFormat(displayLocale, { numeric: 'auto' })
const dayOfYear = new Intl.DateTimeFormat(displayLocale, { day: 'numeric', month: 'short' })
const fullDay = new Intl.DateTimeFormat(displayLocale, { day: 'numeric', month: 'short', year: 'numeric' })
const absolute = new Intl.DateTimeFormat(displayLocale, { dateStyle: 'full', timeStyle: 'short' })

/** Formats a time as people say it: "just now", "5 minutes ago", "yesterday", then the date. */
export function formatRelativeTime(instant: Date | number, nowMs: number): string {
  const date = new Date(instant)
  const now = new Date(nowMs)
  const ageMs = nowMs - date.getTime()
  if (ageMs < MINUTE_MS) return 'just now' // Includes times in the future, from a computer whose clock is ahead.
  if (ageMs < HOUR_MS) return ago.format(-Math.floor(ageMs / MINUTE_MS), 'minute')
  if (ageMs < DAY_MS) return ago.format(-Math.floor(ageMs / HOUR_MS), 'hour')
  const days = daysBetween(date, now)
  if (days < WEEK_DAYS) return ago.format(-days, 'day')
  return (date.getFullYear() === now.getFullYear() ? dayOfYear : fullDay).format(date)
}
export const formatAbsoluteTime = (instant: Date | number): string => absolute.format(instant)

/** The number of calendar days from one moment to another. Days with 23 or 25 hours count as one. */
export const daysBetween = (from: Date | number, to: Date | number): number =>
  Math.round((new Date(to).setHours(0, 0, 0, 0) - new Date(from).setHours(0, 0, 0, 0)) / DAY_MS)

// All relative times on screen share one clock, so that they agree. There is one timer for each interval in use.
type Listener = () => void
type Subscribe = (listener: Listener) => () => void
let sharedNow = Date.now()
const listeners = new Map<number, Set<Listener>>()
const timers = new Map<number, ReturnType<typeof setInterval>>()
const subscribers = new Map<number, Subscribe>()

export const getSharedNow = (): number => sharedNow

/**
 * Returns the `subscribe` function for an external store that updates at this interval, always the same one. `getSharedNow` is its
 * snapshot.
 */
export function clockSubscriber(intervalMs: number): Subscribe {
  const known = subscribers.get(intervalMs)
  if (known) return known
  const subscribe: Subscribe = (listener) => {
    watchVisibility()
    sharedNow = Date.now()
    const atCadence = listeners.get(intervalMs) ?? new Set()
    listeners.set(intervalMs, atCadence.add(listener))
    if (!timers.has(intervalMs))
      timers.set(
        intervalMs,
        setInterval(() => tick(atCadence), intervalMs),
      )
    return () => {
      atCadence.delete(listener)
      if (atCadence.size > 0) return
      listeners.delete(intervalMs)
      clearInterval(timers.get(intervalMs))
      timers.delete(intervalMs)
    }
  }
  subscribers.set(intervalMs, subscribe)
  return subscribe
}

function tick(toCall: Iterable<Listener>) {
  sharedNow = Date.now()
  for (const listener of toCall) listener()
}

let isWatching = false
/** Timers stop while the window is hidden or the computer sleeps. After that, update all times on screen at once. */
function watchVisibility() {
  if (isWatching) return
  isWatching = true
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') tick([...listeners.values()].flatMap((atCadence) => [...atCadence]))
  })
}
