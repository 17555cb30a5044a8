import { z } from 'zod'
import { BearerTokenSchema } from '../../../platform/headers.ts'
import { readJson } from '../../../platform/requests/read-json.ts'
import { refusalCodeOf, sendForm, TokenError } from '../kept/token-request.ts'

const TokenResponseSchema = z.object({
  access_token: BearerTokenSchema,
  expires_in: z.number(),
  refresh_token: z.string().min(1).optional(),
  scope: z.string().optional(),
  earliest_refresh_at: z.number().optional(),
  id_token: z.string().optional(),
})
export type TokenResponse = z.infer<typeof TokenResponseSchema>

/** Sends a form to the token endpoint. `serverDate` is the server's time. */
export async function postToken(url: string, form: Record<string, string>) {
  const response = await sendForm(url, form)
  const body = (await readJson(response)) ?? {}
  if (!response.ok) {
    const code = refusalCodeOf(body)
    const { status } = response
    throw new TokenError(`ChatGPT token request failed (${status}${code === undefined ? '' : `, ${code}`})`, { code, status })
  }
  const serverDate = response.headers.get('date')
  const tokens = TokenResponseSchema.parse(body)
  return { serverDate, tokens: { ...tokens, earliest_refresh_at: byOwnClock(tokens.earliest_refresh_at, serverDate) } }
}

/**
 * Converts a time from the server's clock to this computer's. If this clock were a day behind, an account would otherwise wait a day with
 * an expired token.
 */
function byOwnClock(seconds: number | undefined, serverDate: string | null): number | undefined {
  const ahead = (Date.now() - Date.parse(serverDate ?? '')) / 1000
  return seconds === undefined || Number.isNaN(ahead) ? seconds : seconds + ahead
}
