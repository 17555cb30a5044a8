import type { Entry } from '../timeline/timeline.ts'
import { dayAround } from '../timeline/times.ts'

/** A line of the list: an entry, or the head of its day. */
export type Line = Entry | { kind: 'day'; id: string; at: number }

/** The entries under their days. Only the first one of a day is looked at in the calendar. */
export function linesOf(entries: readonly Entry[]): Line[] {
  const lines: Line[] = []
  let day = { start: Infinity, end: -Infinity }
  for (const entry of entries) {
    if (entry.at < day.start || entry.at >= day.end) {
      day = dayAround(entry.at)
      lines.push({ kind: 'day', id: `day ${day.start}`, at: entry.at })
    }
    lines.push(entry)
  }
  return lines
}

/** The nearest entry from a place on in a direction; none at the list's end. */
export function entryFrom(lines: readonly Line[], from: number, step: 1 | -1): number | undefined {
  for (let place = from; place >= 0 && place < lines.length; place += step) if (lines[place].kind !== 'day') return place
  return undefined
}
