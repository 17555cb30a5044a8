import { displayLocale } from '../../../kit/tools/display-locale.ts'
import { CLOCK_TIME } from '../../../kit/tools/format-time.ts'

const DATE = new Intl.DateTimeFormat(displayLocale, { dateStyle: 'medium' })

const dayStart = (at: number, daysBefore = 0) => {
  const date = new Date(at)
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() - daysBefore).getTime()
}

function recentDay(at: number, now: number): 'Today' | 'Yesterday' | undefined {
  if (at >= dayStart(now)) return 'Today'
  return at >= dayStart(now, 1) ? 'Yesterday' : undefined
}

/** The head over a day's rows: "Today · Friday 8 January". */
export function dayLabel(at: number, now: number, locale = displayLocale): string {
  const isThisYear = new Date(at).getFullYear() === new Date(now).getFullYear()
  const date = new Intl.DateTimeFormat(locale, {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    ...(!isThisYear && { year: 'numeric' }),
  }).format(at)
  const recent = recentDay(at, now)
  return recent ? `${recent} · ${date}` : date
}

/** A time as the details show it: "Today at 09:38". */
export const whenOf = (at: number, now = Date.now()): string => `${recentDay(at, now) ?? DATE.format(at)} at ${CLOCK_TIME.format(at)}`

/** The start of the day, and the start of the next one. */
export const dayAround = (at: number): { start: number; end: number } => ({ start: dayStart(at), end: dayStart(at, -1) })
