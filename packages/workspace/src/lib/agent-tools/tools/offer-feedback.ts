import { z } from 'zod'

const FEEDBACK_WRITEUP_MAX_LENGTH = 2000

export const OfferFeedbackInputSchema = z.object({
  title: z.string().describe('What happened, in one line.'),
  writeup: z
    .string()
    .max(FEEDBACK_WRITEUP_MAX_LENGTH)
    .describe("What the user wanted, what happened instead and what led to it, without the user's private details."),
})

export const OfferFeedbackOutputSchema = z.discriminatedUnion('offered', [
  /** `outcome` is added when the person responds to the card. The model never sees it. */
  z.object({ offered: z.literal(true), outcome: z.enum(['sent', 'dismissed']).optional() }),
  z.object({ offered: z.literal(false), reason: z.enum(['background', 'this-chat', 'recent', 'off']) }),
])
export type OfferFeedbackOutput = z.infer<typeof OfferFeedbackOutputSchema>
