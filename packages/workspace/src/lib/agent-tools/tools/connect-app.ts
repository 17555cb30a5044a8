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
  /** A row of the card. With kind `none`, the app needs nothing from the person and has no row. */
  z.object({
    state: z.literal('asked'),
    slug: z.string(),
    name: z.string(),
    kind: z.enum(['key', 'none', 'run', 'sign-in', 'web']),
    /** The app's site. The card shows its icon. */
    site: z.string().optional(),
    /** The command that starts a local server. */
    runs: z.string().optional(),
    /** The address of a web app. */
    url: z.string().optional(),
  }),
])
export type ConnectAppResult = z.infer<typeof ConnectAppResultSchema>

/** One result for each app in the call, in the same order. */
export const ConnectAppOutputSchema = z.object({ results: z.array(ConnectAppResultSchema) })

/** The results of a stored call. Empty if its output can't be read. */
export function connectAppResults(output: unknown): ConnectAppResult[] {
  return ConnectAppOutputSchema.safeParse(output).data?.results ?? []
}

/** The apps that a call asks for on its card. If there are none, no card appears and the turn continues. */
export function askedOnCard(output: unknown) {
  return connectAppResults(output).flatMap((result) => (result.state === 'asked' && result.kind !== 'none' ? [result] : []))
}
