import { displayLocale } from '../../../kit/tools/display-locale.ts'
import { daysBetween } from '../../../kit/tools/relative-time.ts'

const WEEK_DAYS = 7

const weekday = new Intl.DateTimeFormat(displayLocale, { weekday: 'long' })
const dayOfYear = new Intl.DateTimeFormat(displayLocale, { month: 'long', day: 'numeric' })

/** The heading under which a moment is listed, by calendar days. */
export function dayHeading(moment: Date | number, now: Date): string {
  const date = new Date(moment)
  const days = daysBetween(date, now)
  // If another computer's clock is ahead of this one, its chats count as today's.
  if (days <= 0) return 'Today'
  if (days === 1) return 'Yesterday'
  if (days < WEEK_DAYS) return weekday.format(date)
  const day = dayOfYear.format(date)
  return date.getFullYear() === now.getFullYear() ? day : `${day}, ${date.getFullYear()}`
}
