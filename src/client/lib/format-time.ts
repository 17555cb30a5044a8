import { displayLocale } from './display-locale.ts'

/** A time of day by the clock of the person's region: "08:05", "8:05 AM". */
export const CLOCK_TIME = new Intl.DateTimeFormat(displayLocale, { timeStyle: 'short' })

/** How long something measured took: "450ms", "12s", "2m", "2m 5s". */
export function formatDuration(durationMs: number): string {
  const seconds = Math.round(durationMs / 1000)
  if (seconds < 1) return `${Math.round(durationMs)}ms`
  if (seconds < 60) return `${seconds}s`
  const rest = seconds % 60
  return `${Math.floor(seconds / 60)}m${rest ? ` ${rest}s` : ''}`
}
