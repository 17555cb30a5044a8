import { z } from 'zod'

/** If a token endpoint never answered, an account could otherwise never be refreshed again. */
export const REFRESH_TIMEOUT_MS = 30_000

/** An error response of a token endpoint. */
export class TokenError extends Error {
  override name = 'TokenError'
  readonly status: number
  readonly code: string | undefined
  constructor(message: string, { code, status }: { code?: string | undefined; status: number }) {
    super(message)
    this.status = status
    this.code = code
  }
}

const RefusalSchema = z.object({ error: z.union([z.string(), z.object({ code: z.string() }).transform(({ code }) => code)]) })
export const refusalCodeOf = (body: unknown): string | undefined => RefusalSchema.safeParse(body).data?.error

/** The OAuth error codes that mean that a refresh token can't be used any more. */
const UNUSABLE_REFRESH_CODES: ReadonlySet<string> = new Set([
  'invalid_grant',
  'refresh_token_expired',
  'refresh_token_invalidated',
  'refresh_token_reused',
])
export const isSpent = (error: unknown) => error instanceof TokenError && error.code !== undefined && UNUSABLE_REFRESH_CODES.has(error.code)

/** Sends a form that contains secrets. It goes only to the given address; redirects aren't followed. */
export async function sendForm(
  url: string,
  form: Record<string, string | undefined>,
  { headers, signal }: { headers?: Record<string, string>; signal?: AbortSignal | undefined } = {},
): Promise<Response> {
  const filled = Object.entries(form).filter((field): field is [string, string] => field[1] !== undefined)
  const limit = AbortSignal.timeout(REFRESH_TIMEOUT_MS)
  return fetch(url, {
    method: 'POST',
    headers: { ...headers, 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams(filled).toString(),
    redirect: 'error',
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  })
}

/** An address to which tokens may be sent, because the connection is encrypted. */
export const SafeAddressSchema = z.url().refine((address) => {
  const { hostname, protocol } = new URL(address)
  return protocol === 'https:' || (protocol === 'http:' && ['127.0.0.1', '[::1]', 'localhost'].includes(hostname))
}, 'Not an https address')

/** The claims of a signed token, without checking the signature. Fine for labels, but never base a decision on them. */
export function uncheckedClaimsOf(token: string | undefined): Record<string, unknown> {
  try {
    const claims: unknown = JSON.parse(Buffer.from(token?.split('.')[1] ?? '', 'base64url').toString())
    return typeof claims === 'object' && claims !== null ? (claims as Record<string, unknown>) : {}
  } catch {
    return {}
  }
}
