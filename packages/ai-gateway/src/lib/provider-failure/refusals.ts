import { UNPAID_CODES, USAGE_LIMIT_CODES } from './codes.ts'
import { gatherEvidence } from './evidence.ts'
import { INVALID_KEY_PATTERN } from './patterns.ts'

// What a refusal says about the way to go on. Each function takes an error of a model request, or a failed reply's stored one.

const CREDENTIAL_CODES: ReadonlySet<string> = new Set([
  'API_KEY_INVALID',
  'InvalidApiKey',
  'UNAUTHENTICATED',
  'authentication_error',
  'invalid_api_key',
  'signed-out',
])

/**
 * Whether the sign-in or the key itself was refused, so that signing in again or another key helps. Accounts are also refused for other
 * reasons, such as an unpaid bill or a blocked country, and only the provider's own words say which.
 */
export function refusesCredentials(error: unknown): boolean {
  const { codes, statusCode, text } = gatherEvidence(error)
  if (statusCode === 401 || codes.some((code) => CREDENTIAL_CODES.has(code))) return true
  return statusCode === 400 && INVALID_KEY_PATTERN.test(text)
}

/** Whether the account has no credit left, so that only paying helps. Some providers say so only in the words of a "bad request" error. */
export function needsCredit(error: unknown): boolean {
  const { codes, statusCode, text } = gatherEvidence(error)
  const has = (known: ReadonlySet<string>) => codes.some((code) => known.has(code.toLowerCase()))
  return (has(UNPAID_CODES) && !has(USAGE_LIMIT_CODES)) || (statusCode === 400 && /credit balance is too low/i.test(text))
}

/** How servers on the person's own computer say that a model doesn't fit into its memory. */
const TOO_BIG_PATTERN = /requires more (?:system |gpu )?memory|insufficient system resources/i

/** Whether the model is too big for the computer that runs it. Trying again doesn't help. */
export const needsMoreMemory = (error: unknown): boolean => TOO_BIG_PATTERN.test(gatherEvidence(error).text)
