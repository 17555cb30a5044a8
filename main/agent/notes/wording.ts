import { longDuration } from '@tesselwick/shared/duration-words.ts'

// How notes word lengths of time, days and lists. Nothing here reads the clock or the computer's
// settings: a note of an old message must read the same in every request.

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

const DISTANCES = [
  { name: 'second', ms: 1000, below: MINUTE },
  { name: 'minute', ms: MINUTE, below: 60 * MINUTE },
  { name: 'hour', ms: 60 * MINUTE, below: DAY },
  { name: 'day', ms: DAY, below: 30 * DAY },
  // Eleven and a half months read as a year.
  { name: 'month', ms: 30 * DAY, below: 345 * DAY },
  { name: 'year', ms: 365 * DAY, below: Infinity },
]

/** The time between two moments in one unit: "2 hours", "1 year". */
export function distanceInWords(ms: number): string {
  const length = Math.abs(ms)
  const unit = DISTANCES.find(({ below }) => length < below) ?? DISTANCES[DISTANCES.length - 1]
  return counted(Math.round(length / unit.ms), unit.name)
}

/** When something was, seen from a later moment: "3 days ago". */
export const agoInWords = (at: number, from: number): string =>
  at > from ? `in ${distanceInWords(at - from)}` : `${distanceInWords(from - at)} ago`

/** How long something ran; a moment counts as a second. */
export const lastedInWords = (ms: number): string => longDuration(Math.max(1000, ms))

export const counted = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? '' : 's'}`

/** "a", "a and b", "a, b and c". */
export function listed(words: readonly string[]): string {
  return words.length < 2 ? words.join('') : `${words.slice(0, -1).join(', ')} and ${words[words.length - 1]}`
}
