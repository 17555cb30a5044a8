import { z } from 'zod'

/** ISO 8601 text, read as the time that it names. */
export const DateSchema = z.iso
  .datetime({ offset: true })
  .transform((text) => new Date(text))
  .pipe(z.date())

/** A time inside a record: a date in memory, ISO text on a line. */
export const TimeSchema = z.union([z.date(), DateSchema])
