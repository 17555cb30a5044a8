/*
 * Posts forms for Grok tokens and turns a refusal into a TokenError carrying its code and status;
 * a successful body isn't checked against the token schema here.
 */
import { z } from 'zod'
import { BearerTokenSchema } from '../../../platform/headers.ts'
import { readJson } from '../../../platform/requests/read-json.ts'
import { sendForm, TokenError } from '../kept/token-request.ts'

export const TokenResponseSchema = z.object({
  access_token: BearerTokenSchema,
  expires_in: z.number().optional(),
  refresh_token: z.string().min(1).optional(),
  id_token: z.string().optional(),
})
export type TokenResponse = z.infer<typeof TokenResponseSchema>

/**
 * A field of the wrong type, or an empty description, counts as absent, so the other one is still
 * used.
 */
const RefusalSchema = z.object({
  error: z.string().optional().catch(undefined),
  error_description: z.string().min(1).optional().catch(undefined),
})

/** Sends a form and returns the unparsed answer. */
export async function postForm(url: string, form: Record<string, string>, signal?: AbortSignal): Promise<unknown> {
  const response = await sendForm(url, form, { headers: { accept: 'application/json' }, signal })
  const body = (await readJson(response)) ?? {}
  if (response.ok) return body
  const { error: code, error_description } = RefusalSchema.safeParse(body).data ?? {}
  const { status } = response
  // Status 400 with code invalid_grant and no description gives "Grok token request failed (400,
  // invalid_grant)".
  const message = error_description ?? `Grok token request failed (${status}${code === undefined ? '' : `, ${code}`})`
  throw new TokenError(message, { code, status })
}
