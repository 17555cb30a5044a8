import { z } from 'zod'

/**
 * Two labels that the model writes before the fields of every call. The model is told that both are required, but a call without them is
 * still valid.
 */
export const BaseInputSchema = z.object({
  activity: z
    .string()
    .optional()
    .describe(
      'A short title for the work that this call belongs to, such as "Comparing prices". Keep it the same for every call of one piece of work.',
    ),
  explanation: z.string().optional().describe('One line that says what this call does, for the user to read.'),
})
export type ToolLabels = z.infer<typeof BaseInputSchema>
