import { displayLocale } from './display-locale.ts'

/** A time of day in the format of the person's region: "08:05", "8:05 AM". */
export const CLOCK_TIME = new Intl.DateTimeFormat(displayLocale, { timeStyle: 'short' })

const TIMESTAMP = new Intl.DateTimeFormat(displayLocale, { dateStyle: 'medium', timeStyle: 'short' })

/** Formats the date and time of a file or an event: "18 Dec 2026, 16:02". Returns "" if there is none. */
export function formatTimestamp(value: string | number | undefined): string {
  const date = new Date(value ?? NaN)
  return Number.isNaN(date.getTime()) ? '' : TIMESTAMP.format(date)
}

/** Formats a measured duration: "450ms", "12s", "2m", "2m 5s". */
export function formatDuration(durationMs: number): string {
  const seconds = Math.round(durationMs / 1000)
  if (seconds < 1) return `${Math.round(durationMs)}ms`
  if (seconds < 60) return `${seconds}s`
  const rest = seconds % 60
  return `${Math.floor(seconds / 60)}m${rest ? ` ${rest}s` : ''}`
}
