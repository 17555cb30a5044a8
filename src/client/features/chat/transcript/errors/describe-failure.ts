/*
 * Turns a failed reply into a summary and advice for the person, and says whether a retry may
 * help. The checks in `describeFailure` go from specific causes to general ones, and the first
 * that matches decides. What none of them covers keeps the general description from
 * `describeMessageError`.
 */
import type { MessageError } from '@tesselwick/workspace/lib/session-message/message.ts'
import { needsCredit, needsMoreMemory, refusesCredentials } from '@tesselwick/ai-gateway/lib/provider-failure/refusals.ts'
import { isLocalServer, PROVIDER_METADATA } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import {
  describeMessageError,
  errorInBody,
  isConnectionFailure,
  type ErrorDescription,
} from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { readableError } from '../../../../common/errors/readable-error.ts'

/** Descriptions for failures of the person's own accounts, by provider type and class of failure. */
const OF_ACCOUNTS: Partial<Record<string, ErrorDescription>> = {
  'claude-account/auth': {
    summary: 'Signed out of Claude',
    detail: 'Sign in again to keep using your Claude subscription, or switch to another model.',
  },
  'grok-account/usage-limit': {
    summary: 'Grok is out of usage for now',
    detail: 'Your Grok subscription has hit its limit for now. Try again later, or switch to another model.',
  },
  'grok-account/auth': {
    summary: 'Signed out of Grok',
    detail: 'Sign in again to keep using your Grok subscription, or switch to another model.',
  },
  'chatgpt-account/auth': {
    summary: 'Signed out of ChatGPT',
    detail: 'Sign in again to keep using your ChatGPT plan, or switch to another model.',
  },
}

/** Describes a failed reply. Names the provider if what to do depends on it. */
export function describeFailure(
  error: MessageError,
  { provider, providerName }: { provider?: string; providerName?: string },
): ErrorDescription {
  const described = describeMessageError(error)
  const metadata = PROVIDER_METADATA.find(({ type }) => type === provider)
  // A name of only spaces counts as missing and gives way to the provider's usual name.
  const name = providerName?.trim() || metadata?.name
  // Without a known provider, no advice can depend on it.
  if (!metadata || !name) return described
  if (isConnectionFailure(error)) {
    const { why } = errorInBody(error)
    // A reason given in the body is more exact than the general advice, so it comes first.
    if (typeof why === 'string') return { summary: `${name} can’t be reached`, detail: why }
    return isLocalServer(metadata.type)
      ? { summary: `${name} doesn’t answer`, detail: 'Start it on this computer, then try again.' }
      : { summary: `${name} can’t be reached`, detail: 'Check your internet connection, then try again.' }
  }
  if (needsMoreMemory(error)) return TOO_BIG
  if (needsCredit(error)) return described
  // An auth failure that isn't about the credentials must be caught before the account and key
  // cases below, which would tell the person to sign in again or enter another key.
  if (error.classification === 'auth' && !refusesCredentials(error)) {
    // These statuses say enough by themselves.
    if (error.statusCode === 402 || error.statusCode === 429) return described
    const advice = isLocalServer(metadata.type) ? 'Try another model.' : 'Check your account there, or switch to another model.'
    return { summary: providerSentence(error) ?? described.summary, detail: `${name} refused the request. ${advice}` }
  }
  // For example, "grok-account" with "usage-limit" finds an entry. A missing classification makes
  // a key ending in "/undefined", which finds none.
  const ofAccount = OF_ACCOUNTS[`${provider}/${error.classification}`]
  if (ofAccount) return ofAccount
  // Only providers that require a key get here with advice about it. Others keep the general
  // description.
  if (error.classification === 'auth' && metadata.requiresAPIKey) {
    return { summary: `${name} refused the key`, detail: 'Enter another key, or switch to another model.' }
  }
  return described
}

const TOO_BIG: ErrorDescription = {
  summary: 'This model needs more memory than this computer has free.',
  detail: 'Choose a smaller one.',
}

/** The provider's own message about a failed request, or undefined if the request didn't reach the provider. */
export function providerSentence(error: MessageError): string | undefined {
  // Without a connection there is no answer to quote, and the error's message would not be the
  // provider's words.
  if (isConnectionFailure(error)) return undefined
  // `Object()` turns a missing `metadata` into an empty object, so that reading `raw` from it
  // can't throw.
  const { message: said, metadata } = errorInBody(error)
  // OpenRouter's own message says only that the provider behind it refused the request.
  const { raw } = Object(metadata) as { raw?: unknown }
  // The first character that isn't a space must not be "<", so blank text and HTML pages are
  // passed over in favour of the outer message.
  if (typeof raw === 'string' && /^\s*[^\s<]/.test(raw)) {
    // The inner text is parsed as if it were the whole response body. If that yields no message,
    // `readableError` makes one from the raw text.
    const { message: behind } = errorInBody({ ...error, responseBody: raw })
    return typeof behind === 'string' ? behind : readableError(raw).message
  }
  return typeof said === 'string' ? said : error.message
}

/** Whether the same request may succeed a little later. */
export const isRetryable = (error: MessageError): boolean =>
  !needsMoreMemory(error) &&
  (error.shouldRetry ?? (isConnectionFailure(error) || /^(?:rate-limit|transient)$/.test(error.classification ?? '')))
