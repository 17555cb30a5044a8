import { counted } from '@tesselwick/shared/counted.ts'
import { longDuration } from '@tesselwick/shared/duration-words.ts'

// Puts durations, days and lists into words. Nothing here may read the clock or the computer's settings, because the note of an old message
// must read the same in every request.

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

const DISTANCES = [
  { name: 'second', ms: 1000, below: MINUTE },
  { name: 'minute', ms: MINUTE, below: 60 * MINUTE },
  { name: 'hour', ms: 60 * MINUTE, below: DAY },
  { name: 'day', ms: DAY, below: 30 * DAY },
  // From eleven and a half months on, say "1 year".
  { name: 'month', ms: 30 * DAY, below: 345 * DAY },
  { name: 'year', ms: 365 * DAY, below: Infinity },
]

/** Returns the time between two moments in one unit, such as "2 hours" or "1 year". */
export function distanceInWords(ms: number): string {
  const length = Math.abs(ms)
  const unit = DISTANCES.find(({ below }) => length < below) ?? DISTANCES[DISTANCES.length - 1]
  return counted(Math.round(length / unit.ms), unit.name)
}

/** Returns when something was, seen from a later moment, such as "3 days ago". */
export const agoInWords = (at: number, from: number): string =>
  at > from ? `in ${distanceInWords(at - from)}` : `${distanceInWords(from - at)} ago`

/** Returns how long something ran, but at least one second. */
export const lastedInWords = (ms: number): string => longDuration(Math.max(1000, ms))

/** Joins words as in "a", "a and b", "a, b and c". */
export function listed(words: readonly string[]): string {
  return words.length < 2 ? words.join('') : `${words.slice(0, -1).join(', ')} and ${words[words.length - 1]}`
}
