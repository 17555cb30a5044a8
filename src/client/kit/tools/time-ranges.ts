const HOUR_MS = 60 * 60_000
const DAY_MS = 24 * HOUR_MS

/** The period for which something is cleared. `phrase` ends the sentence that says so. The option for all time has none. */
type TimeRange = { id: string; label: string; phrase?: string; lengthMs?: number }
export const TIME_RANGES = [
  { id: 'hour', label: 'Last hour', phrase: 'from the last hour', lengthMs: HOUR_MS },
  { id: 'day', label: 'Last 24 hours', phrase: 'from the last 24 hours', lengthMs: DAY_MS },
  { id: 'week', label: 'Last 7 days', phrase: 'from the last 7 days', lengthMs: 7 * DAY_MS },
  { id: 'month', label: 'Last 4 weeks', phrase: 'from the last 4 weeks', lengthMs: 28 * DAY_MS },
  { id: 'all', label: 'All time' },
] as const satisfies TimeRange[]
export type TimeRangeId = (typeof TIME_RANGES)[number]['id']

export const timeRangeOf = (wanted: string): TimeRange | undefined => TIME_RANGES.find(({ id }) => id === wanted)

/** Returns when a range begins, in milliseconds. Undefined for all time. */
export function startOfRange(id: TimeRangeId, now: number): number | undefined {
  const { lengthMs } = timeRangeOf(id) ?? {}
  return lengthMs === undefined ? undefined : now - lengthMs
}
