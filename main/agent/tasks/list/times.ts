// Reads dates and formats ages for the task commands.

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const SPAN_UNITS: Record<string, number> = { s: SECOND, m: MINUTE, h: HOUR, d: DAY, w: 7 * DAY, mo: 30 * DAY, y: 365 * DAY }

/**
 * Parses the value of `--since` or `--until`: a date in UTC, or a span back from now. With `endOfDay`, a date means the end of that day.
 */
export function parseListDate(value: string, { endOfDay = false, now = Date.now() }: { endOfDay?: boolean; now?: number } = {}): Date {
  const given = value.trim()
  if (/^\d{4}-\d{2}-\d{2}$/.test(given)) {
    const day = new Date(`${given}T00:00:00.000Z`)
    // JavaScript would turn February 30 into March 1 or 2.
    if (Number.isNaN(day.getTime()) || day.toISOString().slice(0, 10) !== given)
      throw new Error(`"${value}" is not a date. Use YYYY-MM-DD, or a span like 30d.`)
    return endOfDay ? new Date(day.getTime() + DAY - 1) : day
  }
  const [, count, unit = ''] = /^(\d+(?:\.\d+)?)\s*(mo|[smhdwy])$/i.exec(given) ?? []
  const date = new Date(now - Number(count) * SPAN_UNITS[unit.toLowerCase()])
  if (Number.isNaN(date.getTime())) throw new Error(`"${value}" is not a date or a span. Use YYYY-MM-DD, or a span like 30d, 6mo, 1y.`)
  return date
}

/** Formats an age in a single unit, up to months and years. */
export function formatAge(ms: number): string {
  const seconds = Math.max(1, Math.round(ms / SECOND))
  if (seconds < 60) return `${seconds}s`
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return `${minutes}m`
  const hours = Math.round(minutes / 60)
  if (hours < 24) return `${hours}h`
  const days = Math.round(hours / 24)
  if (days < 30) return `${days}d`
  const months = Math.round(days / 30)
  return months < 12 ? `${months}mo` : `${Math.round(days / 365)}y`
}
