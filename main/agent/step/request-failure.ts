import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import {
  classifyProviderError,
  refusesOneFile,
  type ProviderFailureKind,
} from '@tesselwick/ai-gateway/lib/provider-failure/classify-provider-error.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { redactSecrets } from '@tesselwick/shared/secrets.ts'
import { WrittenElsewhere } from '@tesselwick/workspace/lib/records/write/open-chat.ts'
import type { MessageError } from '@tesselwick/workspace/lib/session-message/message.ts'
import { APICallError, InvalidResponseDataError, InvalidToolInputError, NoOutputGeneratedError, NoSuchToolError } from 'ai'
import { ZodError } from 'zod'
import { issuesText } from '../../agent-tools/capabilities/issue-text.ts'
import type { PreparedMessages } from '../contracts.ts'
import { TooLongError } from '../window/cut-history.ts'
import { isStorageFullError } from './storage-full.ts'

/** Error responses are usually short, but a proxy's page may be long. */
const MAX_BODY_CHARS = 20_000
const MAX_CAUSES = 5

/**
 * What a step's message stores about a failure. Keys must not end up in it: providers may repeat a key that they refuse, and chats are read
 * by agents and other computers.
 */
export type StepFailure = { error: MessageError; refusedMedia?: string[] }

/** The step's parts or message could not be written. */
export class StepWriteError extends Error {}
/** The reply got stuck in a loop. */
export class RepetitionError extends Error {}

/** Describes what is wrong with a call's input. The error's own message repeats the whole input, which can be an entire file. */
export function refusedInputText(error: InvalidToolInputError): string {
  let reason: unknown = error
  while (reason instanceof Error && reason.cause !== undefined) reason = reason.cause
  return `Invalid input for tool ${error.toolName}: ${reason instanceof ZodError ? issuesText(reason.issues) : messageOf(reason)}`
}

export function failureOf(thrown: unknown, media?: PreparedMessages['media']): StepFailure {
  const message = wasUnreadable(thrown) ? 'The reply broke off before it was complete' : redactSecrets(messageOf(thrown))
  if (thrown instanceof StepWriteError) {
    if (isWrittenElsewhere(thrown)) return { error: { kind: 'aborted', message, reason: 'unknown' } }
    if (isStorageFullError(thrown)) return { error: { kind: 'disk-full', message } }
    return { error: { kind: 'unknown', message, classification: 'unknown', ...causeOf(thrown) } }
  }
  if (thrown instanceof TypedError.KeysLocked) return { error: { kind: 'api-key', message } }
  if (thrown instanceof TooLongError) return { error: { kind: 'unknown', message, classification: 'context-overflow', shouldRetry: false } }
  if (thrown instanceof RepetitionError) return { error: { kind: 'repetition', message } }
  if (NoSuchToolError.isInstance(thrown)) return { error: { kind: 'no-such-tool', message, toolName: thrown.toolName } }
  if (InvalidToolInputError.isInstance(thrown))
    return { error: { kind: 'invalid-tool-input', message: redactSecrets(refusedInputText(thrown)), toolName: thrown.toolName } }

  const classification = endedEarly(thrown) ? 'transient' : classifyProviderError(thrown).kind
  const refused = refusedOf(thrown, classification, media)
  const refusedMedia = refused.length ? { refusedMedia: refused } : {}
  if (!APICallError.isInstance(thrown)) {
    return { error: { kind: 'unknown', message, classification, ...causeOf(thrown) }, ...refusedMedia }
  }
  const { responseBody, responseHeaders, statusCode, url } = thrown
  const { retryAfterMs, shouldRetry } = readRetryHeaders(responseHeaders)
  return {
    error: {
      kind: 'api-call',
      message,
      classification,
      ...(statusCode !== undefined && { statusCode }),
      ...(responseBody && { responseBody: redactSecrets(startOfText(responseBody, MAX_BODY_CHARS)) }),
      ...(shouldRetry !== undefined && { shouldRetry }),
      ...(retryAfterMs !== undefined && { retryAfterMs }),
      ...(url && { url: url.split('?', 1)[0] }),
    },
    ...refusedMedia,
  }
}

/** Whether the reply is whole as far as it came, but another computer has written in the chat since. */
function isWrittenElsewhere(thrown: Error): boolean {
  return thrown instanceof WrittenElsewhere || (thrown.cause instanceof Error && isWrittenElsewhere(thrown.cause))
}

/** Whether the stream ended before the reply was complete, judged by the errors that the clients throw. */
const endedEarly = (thrown: unknown) =>
  NoOutputGeneratedError.isInstance(thrown) ||
  (InvalidResponseDataError.isInstance(thrown) && thrown.data === undefined) ||
  wasUnreadable(thrown)

/** Whether the provider accepted the request and its answer then couldn't be read. The client's own words say only that. */
const wasUnreadable = (thrown: unknown) =>
  APICallError.isInstance(thrown) && thrown.responseBody === undefined && thrown.statusCode !== undefined && thrown.statusCode < 300

/**
 * Returns the files to leave out next time. Files that were left out before stay out; otherwise two refused files would keep bringing each
 * other back.
 */
function refusedOf(thrown: unknown, classification: ProviderFailureKind, media: PreparedMessages['media']): string[] {
  const refused = media ? blamedFiles(thrown, classification, media) : []
  return media && refused.length ? [...new Set([...media.leftOut, ...refused])] : []
}

/**
 * If one file is bad, it is the newest, since earlier requests were accepted with the others. If there are too many files, or the model
 * accepts none, these are the older half, until the rest is accepted. If the provider's words tell nothing, any file that it hasn't accepted
 * yet may be the reason.
 */
function blamedFiles(
  thrown: unknown,
  classification: ProviderFailureKind,
  { sent, untried }: NonNullable<PreparedMessages['media']>,
): readonly string[] {
  if (classification === 'unsendable-content') {
    return refusesOneFile(thrown) ? sent.slice(-1) : sent.slice(0, Math.ceil(sent.length / 2))
  }
  const isRefusedAsInvalid = APICallError.isInstance(thrown) && (thrown.statusCode === 400 || thrown.statusCode === 422)
  return classification === 'unknown' && isRefusedAsInvalid ? untried : []
}

/** Providers also stream errors as plain objects. */
function messageOf(thrown: unknown): string {
  const message = typeof thrown === 'object' && thrown !== null && 'message' in thrown ? thrown.message : thrown
  if (typeof message === 'string' && message) return message
  try {
    return (typeof thrown === 'object' && JSON.stringify(thrown)) || 'Unknown error'
  } catch {
    // The object refers to itself, so it can't be converted to text.
    return 'Unknown error'
  }
}

function causeOf(thrown: unknown): { cause?: string } {
  const causes: string[] = []
  let link = thrown instanceof Error ? thrown.cause : undefined
  while (link instanceof Error && causes.length < MAX_CAUSES) {
    const { code } = link as { code?: unknown }
    causes.push(typeof code === 'string' ? `${code}: ${link.message}` : link.message)
    link = link.cause
  }
  return causes.length ? { cause: redactSecrets(causes.join('; ')) } : {}
}

type Headers = Readonly<Record<string, string | undefined>>

/** Returns what a failed response says about retrying. */
export function readRetryHeaders(headers: Headers | undefined, now: number = Date.now()): { shouldRetry?: boolean; retryAfterMs?: number } {
  const named = new Map(Object.entries(headers ?? {}).map(([name, value]) => [name.toLowerCase(), value]))
  const said = named.get('x-should-retry')
  return {
    ...((said === 'true' || said === 'false') && { shouldRetry: said === 'true' }),
    ...retryAfter({ 'retry-after-ms': named.get('retry-after-ms'), 'retry-after': named.get('retry-after') }, now),
  }
}

/** Returns the wait that a failed response asks for. It may be given in milliseconds, in seconds or as a date. */
function retryAfter(given: { 'retry-after-ms'?: string; 'retry-after'?: string }, now: number): { retryAfterMs?: number } {
  const exact = Number.parseFloat(given['retry-after-ms'] ?? '')
  if (Number.isFinite(exact) && exact >= 0) return { retryAfterMs: exact }
  const text = given['retry-after']
  if (text === undefined) return {}
  const seconds = Number.parseFloat(text)
  const wait = Number.isNaN(seconds) ? Date.parse(text) - now : seconds * 1000
  return Number.isFinite(wait) ? { retryAfterMs: Math.max(0, wait) } : {}
}
