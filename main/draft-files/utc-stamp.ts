/** Formats a time for files that people may edit: in UTC, to the second. */
export const utcStamp = (moment: Date): string => moment.toISOString().replace(/\.\d+Z$/, 'Z')

const WITHOUT_ZONE = /^\d{4}-\d\d?-\d\d?[Tt ]+\d\d?:\d\d(?::\d\d(?:\.\d+)?)?$/

/** Parses such a time or any other date. Without a time zone, it is taken as UTC. */
export function readStamp(value: unknown): Date | undefined {
  if (typeof value !== 'string') return undefined
  const text = value.trim()
  const moment = new Date(WITHOUT_ZONE.test(text) ? `${text.replace(/[Tt ]+/, ' ')} UTC` : text)
  return Number.isNaN(moment.getTime()) ? undefined : moment
}
