import { z } from 'zod'

export const AskPermissionInputSchema = z.object({
  kind: z.enum(['folder', 'app']).describe('What to ask for: a folder, or an app on this computer.'),
  target: z.string().describe("The full path of the folder or of a file in it, or the app's name."),
  reason: z.string().describe('Why you need it, in one sentence for the user.'),
})

export const AskPermissionOutputSchema = z.discriminatedUnion('state', [
  /** A card asks the person; the turn ends on it. */
  z.object({ state: z.literal('asked'), target: z.string() }),
  /** It is open already. */
  z.object({ state: z.literal('allowed'), target: z.string() }),
  /** No card can ask for it: `message` is the agent's to read, `why` the person's. */
  z.object({ state: z.literal('refused'), message: z.string(), inSettings: z.boolean().optional(), why: z.string().optional() }),
])
export type AskPermissionOutput = z.infer<typeof AskPermissionOutputSchema>
