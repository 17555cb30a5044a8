import { UNREACHABLE_CODE } from '@tesselwick/ai-gateway/lib/provider-failure/unreachable-code.ts'
import type { MessageError, SessionMessage } from './message.ts'
import { isToolPart } from './predicates.ts'
import { stopOf } from './stopped-call.ts'

/** The words of a message, its text parts one under another. */
export function textForMessage({ parts }: Pick<SessionMessage, 'parts'>): string {
  return parts
    .flatMap((part) => (part.type === 'text' ? [part.text] : []))
    .join('\n')
    .trim()
}

/**
 * The last words that the agent said, or nothing when its last reply has none. A reply that failed or
 * was stopped halfway, be it in a call, said nothing that could stand for the outcome.
 */
export function lastAssistantTextIn(messages: readonly SessionMessage[]): string | undefined {
  const last = messages.findLast(({ role }) => role === 'assistant')
  const isWhole = last && !last.metadata.error && !last.parts.some((part) => isToolPart(part) && stopOf(part))
  return isWhole ? textForMessage(last) || undefined : undefined
}

type ErrorInBody = { code?: unknown; message?: unknown; metadata?: unknown }

/** The error in the body that a refused request came back with; nothing where there is none, or only a proxy's page. */
export function errorInBody({ kind, responseBody }: MessageError): ErrorInBody {
  if (kind !== 'api-call' || !responseBody) return {}
  try {
    type Body = { detail?: unknown; error?: unknown; response?: { error?: unknown } | null } | null
    // Some providers answer with a list of one.
    const [body] = [JSON.parse(responseBody) as Body].flat()
    // An event that told of the failure holds it deeper, and some servers say no more than a sentence.
    const error = body?.error ?? body?.response?.error ?? body?.detail
    return typeof error === 'object' && error !== null ? error : { message: error }
  } catch {
    // No JSON, or one that was cut.
    return {}
  }
}

/** Whether a request never reached anybody, as far as its record tells. */
export function isConnectionFailure(error: MessageError): boolean {
  const { classification = 'unknown', kind, statusCode } = error
  if (kind !== 'api-call') return false
  if (statusCode === undefined) return classification === 'transient' || classification === 'unknown'
  return errorInBody(error).code === UNREACHABLE_CODE
}

export type ErrorDescription = { summary: string; detail: string }

const BY_CLASSIFICATION = new Map<string | undefined, ErrorDescription>(
  Object.entries({
    auth: { summary: 'The provider refused the account', detail: 'Check its key or sign-in, or switch to another model.' },
    'content-policy': { summary: 'The provider declined the request', detail: 'Its content policy did not allow this request.' },
    'context-overflow': {
      summary: 'The conversation is too long for this model',
      detail: 'Try again, or switch to a model that reads more.',
    },
    'rate-limit': { summary: 'The provider is receiving too many requests', detail: 'Try again in a moment.' },
    transient: { summary: 'The provider had a problem', detail: 'Try again in a moment.' },
    'unsendable-content': {
      summary: 'The model could not take a file in this chat',
      detail: 'Try again without it, or switch to another model.',
    },
    'usage-limit': { summary: 'The account is out of usage for now', detail: 'Try again later, or switch to another model.' },
  }),
)

const BY_KIND: Record<MessageError['kind'], ErrorDescription> = {
  aborted: { summary: 'The reply was stopped', detail: 'It ended before it was finished.' },
  'api-call': { summary: 'The request to the model failed', detail: 'Try again, or switch to another model.' },
  'api-key': { summary: 'The provider has no working key', detail: 'Check its key, or switch to another model.' },
  'disk-full': { summary: 'The disk is full', detail: 'Free some space, then try again.' },
  'invalid-tool-input': { summary: 'The model made a call that could not be read', detail: 'Try again, or switch to another model.' },
  'no-such-tool': { summary: 'The model called a tool that does not exist', detail: 'Try again, or switch to another model.' },
  repetition: { summary: 'The model began to repeat itself', detail: 'Try again, or switch to another model.' },
  unknown: { summary: 'Something went wrong', detail: 'Try again, or switch to another model.' },
}

const UNPAID: ErrorDescription = {
  summary: 'The account has no credit left',
  detail: 'Add some with the provider, or switch to another model.',
}
/** What a status says more exactly than the class of failures that it belongs to. */
const BY_STATUS = new Map<number | undefined, ErrorDescription>([
  [402, UNPAID],
  [404, { summary: 'The provider does not have this model', detail: 'Switch to another model, or check the provider’s address.' }],
])
/** What some providers tell by their words alone, of a request that they call bad. */
const BY_WORDS: readonly [RegExp, ErrorDescription][] = [
  [/credit balance is too low/i, UNPAID],
  [
    /support tool(?:s| use)/i,
    { summary: 'This model can’t use tools', detail: 'Agents need them for their work. Switch to another model.' },
  ],
]
function saidBy(error: MessageError): string {
  const { message } = errorInBody(error)
  return (error.statusCode === 400 || error.statusCode === 404) && typeof message === 'string' ? message : ''
}
/** A provider that counts a plan's requests to a model, and allows none. */
const NOT_IN_PLAN: ErrorDescription = {
  summary: 'The account’s plan does not have this model',
  detail: 'Switch to another model, or change the plan with the provider.',
}
const UNREACHED: ErrorDescription = {
  summary: 'The provider can’t be reached',
  detail: 'Check your connection. If its server runs on this computer, start it. Then try again.',
}
const TIMED_OUT: ErrorDescription = { summary: 'The model stopped answering', detail: 'Try again, or switch to another model.' }

/** What went wrong with a reply, in one line and a sentence on what helps. */
export function describeMessageError(error: MessageError): ErrorDescription {
  if (error.kind === 'aborted') return error.reason === 'timeout' ? TIMED_OUT : BY_KIND.aborted
  // Why the key does not work lies with the computer, whose words tell what helps.
  if (error.kind === 'api-key') return { ...BY_KIND['api-key'], detail: error.message || BY_KIND['api-key'].detail }
  if (isConnectionFailure(error)) return UNREACHED
  if (error.classification === 'auth' && error.statusCode === 429) return NOT_IN_PLAN
  return (
    BY_WORDS.find(([words]) => words.test(saidBy(error)))?.[1] ??
    BY_STATUS.get(error.statusCode) ??
    BY_CLASSIFICATION.get(error.classification) ??
    BY_KIND[error.kind]
  )
}
