import { z } from 'zod'
import { codeOf, jsonOf, sendForm, TokenError } from '../kept/token-request.ts'

const TokenResponseSchema = z.object({
  access_token: z.string().min(1),
  expires_in: z.number(),
  refresh_token: z.string().min(1).optional(),
  scope: z.string().optional(),
  earliest_refresh_at: z.number().optional(),
  id_token: z.string().optional(),
})
export type TokenResponse = z.infer<typeof TokenResponseSchema>

/** Asks the token endpoint. `serverDate` is the time there. */
export async function postToken(url: string, form: Record<string, string>) {
  const response = await sendForm(url, form)
  const body = await jsonOf(response)
  if (!response.ok) {
    const code = codeOf(body)
    const { status } = response
    throw new TokenError(`ChatGPT token request failed (${status}${code === undefined ? '' : `, ${code}`})`, { code, status })
  }
  return { serverDate: response.headers.get('date'), tokens: TokenResponseSchema.parse(body) }
}
