import { z } from 'zod'

/** Parses ISO 8601 text into a date. */
export const DateSchema = z.iso
  .datetime({ offset: true })
  .transform((text) => new Date(text))
  .pipe(z.date())

/** A time in a record: a date in memory and ISO 8601 text in the file. */
export const TimeSchema = z.union([z.date(), DateSchema])
