import { z } from 'zod'

export const AskPermissionInputSchema = z.object({
  kind: z.enum(['folder', 'app']).describe('What to ask for: a folder, or an app on this computer.'),
  target: z.string().describe("The full path of the folder or of a file in it, or the app's name."),
  reason: z.string().describe('Why you need it, in one sentence for the user.'),
})

export const AskPermissionOutputSchema = z.discriminatedUnion('state', [
  /** A card asks the person, and the turn ends. */
  z.object({ state: z.literal('asked'), target: z.string() }),
  /** The agent already has access. */
  z.object({ state: z.literal('allowed'), target: z.string() }),
  /** Access can't be asked for on a card. `message` is for the agent, `why` for the person. */
  z.object({ state: z.literal('refused'), message: z.string(), inSettings: z.boolean().optional(), why: z.string().optional() }),
])
export type AskPermissionOutput = z.infer<typeof AskPermissionOutputSchema>
