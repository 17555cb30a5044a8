import { displayLocale } from '../../../kit/tools/display-locale.ts'

const DAY_MS = 24 * 60 * 60_000
const WEEK_DAYS = 7

const weekday = new Intl.DateTimeFormat(displayLocale, { weekday: 'long' })
const dayOfYear = new Intl.DateTimeFormat(displayLocale, { month: 'long', day: 'numeric' })

/** The heading under which a moment is listed, by calendar days. Days on which the clocks change count as one, too. */
export function dayHeading(moment: Date | number, now: Date): string {
  const date = new Date(moment)
  const days = Math.round((startOfDay(now).getTime() - startOfDay(date).getTime()) / DAY_MS)
  // If another computer's clock is ahead of this one, its chats count as today's.
  if (days <= 0) return 'Today'
  if (days === 1) return 'Yesterday'
  if (days < WEEK_DAYS) return weekday.format(date)
  const day = dayOfYear.format(date)
  return date.getFullYear() === now.getFullYear() ? day : `${day}, ${date.getFullYear()}`
}

export const startOfDay = (date: Date): Date => new Date(date.getFullYear(), date.getMonth(), date.getDate())
