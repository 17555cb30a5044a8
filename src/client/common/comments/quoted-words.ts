import { z } from 'zod'

export const QuotedWordsSchema = z.object({
  quote: z.string(),
  /** As much of the text around the words as sets them apart from the same words elsewhere. */
  before: z.string().default(''),
  after: z.string().default(''),
  /** If nothing near the words sets them apart: where they were, and how long the text was. They are only found in that same text. */
  alike: z.object({ at: z.number(), outOf: z.number() }).optional(),
})
/** Words of a text, described so that they can be found again after the text has changed. */
export type QuotedWords = z.infer<typeof QuotedWordsSchema>
