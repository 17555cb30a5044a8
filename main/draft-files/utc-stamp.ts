/** A moment as the files that a person may edit hold it: in UTC, to the second. */
export const utcStamp = (moment: Date): string => moment.toISOString().replace(/\.\d+Z$/, 'Z')

const WITHOUT_ZONE = /^\d{4}-\d\d?-\d\d?[Tt ]+\d\d?:\d\d(?::\d\d(?:\.\d+)?)?$/

/** The moment that a stamp or any other date names, or nothing. Without a zone it is in UTC, as such files have it. */
export function readStamp(value: unknown): Date | undefined {
  if (typeof value !== 'string') return undefined
  const text = value.trim()
  const moment = new Date(WITHOUT_ZONE.test(text) ? `${text.replace(/[Tt ]+/, ' ')} UTC` : text)
  return Number.isNaN(moment.getTime()) ? undefined : moment
}
