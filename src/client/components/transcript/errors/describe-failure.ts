import type { MessageError } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isLocalServer, PROVIDER_METADATA } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import {
  describeMessageError,
  errorInBody,
  isConnectionFailure,
  type ErrorDescription,
} from '@tesselwick/workspace/lib/session-message/readings.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'

/** What is said of the person's own accounts, by provider type and class of failure. */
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

/** The description of a failure, which names the service where it is one of the person's own accounts. */
export function describeForProvider({
  classification,
  described,
  provider,
}: {
  classification?: string
  described: ErrorDescription
  provider?: string
}): ErrorDescription {
  return OF_ACCOUNTS[`${provider}/${classification}`] ?? described
}

/** The general description, with the provider's name where the way out depends on whose failure it is. */
export function describeFailure(
  error: MessageError,
  { provider, providerName }: { provider?: string; providerName?: string },
): ErrorDescription {
  const described = describeMessageError(error)
  const metadata = PROVIDER_METADATA.find(({ type }) => type === provider)
  const name = providerName?.trim() || metadata?.name
  if (!metadata || !name) return described
  if (isConnectionFailure(error)) {
    return isLocalServer(metadata.type)
      ? { summary: `${name} doesn’t answer`, detail: 'Start it on this computer, then try again.' }
      : { summary: `${name} can’t be reached`, detail: 'Check your internet connection, then try again.' }
  }
  if (error.classification === 'auth' && metadata.requiresAPIKey) {
    return { summary: `${name} refused the key`, detail: 'Give it another key, or switch to another model.' }
  }
  return described
}

/** What the provider said of a failed request, in its own words; nothing where the request did not reach it. */
export function providerSentence(error: MessageError): string | undefined {
  if (isConnectionFailure(error)) return undefined
  const said = errorInBody(error).message
  return typeof said === 'string' ? said : error.message
}

export type Fact = { label: string; value: string }

export function detailFacts(error: MessageError, { metadata }: Pick<TranscriptMessage, 'metadata'>): Fact[] {
  const { cause, kind, message, statusCode, toolName, url } = error
  const model = metadata.aiGatewayModel
  const isCall = kind === 'api-call'
  return [
    { label: 'Error', value: message },
    { label: 'Model', value: model && [model.name?.trim(), model.providerName].filter(Boolean).join(' · ') },
    { label: 'Status', value: isCall && statusCode !== undefined ? String(statusCode) : undefined },
    { label: 'Request', value: isCall ? url : undefined },
    { label: 'Cause', value: isCall || kind === 'unknown' ? cause : undefined },
    { label: 'Tool', value: kind === 'no-such-tool' ? toolName : undefined },
  ].filter((fact): fact is Fact => Boolean(fact.value))
}

/** What the provider sent back, or the input that the model got wrong. */
export function detailBody({ cause, kind, responseBody }: MessageError): string | undefined {
  return (kind === 'api-call' ? responseBody : kind === 'invalid-tool-input' ? cause : undefined)?.trim() || undefined
}

export function detailsText(error: MessageError, message: Pick<TranscriptMessage, 'metadata'>): string {
  const facts = detailFacts(error, message).map(({ label, value }) => `${label}: ${value}`)
  const body = detailBody(error)
  return [facts.join('\n'), ...(body ? [body] : [])].join('\n\n')
}

/** Whether the same request may succeed a little later. */
export const isRetryable = (error: MessageError): boolean =>
  error.shouldRetry ?? (isConnectionFailure(error) || /^(?:rate-limit|transient)$/.test(error.classification ?? ''))
