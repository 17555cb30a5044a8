import { z } from 'zod'

export const ConnectAppInputSchema = z.object({
  slug: z.string().optional().describe('The id of the app to connect. Give this or `slugs`.'),
  slugs: z.array(z.string()).optional().describe('The ids of several apps, to ask for all of them on one card.'),
  reason: z.string().optional().describe('Why you need it, in one sentence for the user.'),
})
export type ConnectAppInput = z.infer<typeof ConnectAppInputSchema>

const ConnectAppResultSchema = z.discriminatedUnion('state', [
  z.object({ state: z.literal('failure'), slug: z.string(), message: z.string() }),
  z.object({ state: z.literal('connected'), slug: z.string(), name: z.string() }),
  /** A row of the card, except for an app that needs nothing of the person (`none`). */
  z.object({
    state: z.literal('asked'),
    slug: z.string(),
    name: z.string(),
    kind: z.enum(['key', 'none', 'run', 'sign-in', 'web']),
    /** What the card draws the app as. */
    site: z.string().optional(),
    /** The launch line of a local server. */
    runs: z.string().optional(),
    /** The address of an app on the web. */
    url: z.string().optional(),
  }),
])
export type ConnectAppResult = z.infer<typeof ConnectAppResultSchema>

/** One result for each app that the call named, in its order. */
export const ConnectAppOutputSchema = z.object({ results: z.array(ConnectAppResultSchema) })

/** A stored call's results; none for an output that cannot be read. */
export function connectAppResults(output: unknown): ConnectAppResult[] {
  return ConnectAppOutputSchema.safeParse(output).data?.results ?? []
}

/** The apps that a call put on its card. With none there is no card, and the turn goes on. */
export function askedOnCard(output: unknown) {
  return connectAppResults(output).flatMap((result) => (result.state === 'asked' && result.kind !== 'none' ? [result] : []))
}
