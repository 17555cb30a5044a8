import { z } from 'zod'

/** What the person has filled in for a question of the agent's and not sent yet. */
export const FilledInSchema = z.object({
  question: z.string(),
  /** The card on which they did. Another card that asks the same opens with it. */
  ask: z.string(),
  /** Labels, in the order in which they were picked. */
  picked: z.array(z.string()),
  /** An answer in the person's own words. */
  own: z.string(),
  skipped: z.boolean(),
  /** The person has finished this answer. Until then, its picks and words don't count. */
  isSettled: z.boolean(),
  /** The card's note, which is kept with its first question. */
  note: z.string().optional(),
  /** Differs with every change, and begins with the id of the card that made it. */
  change: z.string(),
})
export type FilledIn = z.infer<typeof FilledInSchema>

/** What a finished answer says, or undefined if the person skipped the question or hasn't finished. */
export const givenWords = ({
  isSettled,
  own,
  picked,
  skipped,
}: Pick<FilledIn, 'isSettled' | 'own' | 'skipped'> & { picked: readonly string[] }): string[] | undefined => {
  const words = own.trim()
  return isSettled && !skipped ? [...picked, ...(words ? [words] : [])] : undefined
}
