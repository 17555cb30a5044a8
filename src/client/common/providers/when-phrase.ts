import { displayLocale } from '../../kit/tools/display-locale.ts'
import { daysBetween } from '../../kit/tools/relative-time.ts'

const WEEK_DAYS = 7

const clock = new Intl.DateTimeFormat(displayLocale, { hour: 'numeric', minute: '2-digit' })
const weekday = new Intl.DateTimeFormat(displayLocale, { weekday: 'long' })
const date = new Intl.DateTimeFormat(displayLocale, { day: 'numeric', month: 'long' })

/** Formats a future time relative to `now`: "at 3:04 PM", "tomorrow at 3:04 PM", "Friday at 3:04 PM", "November 5". */
export function whenPhrase(moment: Date, now: Date): string {
  const days = daysBetween(now, moment)
  if (days >= WEEK_DAYS) return date.format(moment)
  const time = `at ${clock.format(moment)}`
  if (days <= 0) return time
  return `${days === 1 ? 'tomorrow' : weekday.format(moment)} ${time}`
}

/** Formats a time to follow "until": "3:04 PM", "tomorrow at 3:04 PM". */
export const untilPhrase = (moment: Date, now: Date): string => whenPhrase(moment, now).replace(/^at /, '')

/** Parses a date. Returns undefined if the text isn't one. */
export function momentOf(text: string | undefined): Date | undefined {
  const moment = new Date(text ?? NaN)
  return Number.isNaN(moment.getTime()) ? undefined : moment
}
