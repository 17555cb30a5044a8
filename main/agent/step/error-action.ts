import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { needsMoreMemory } from '@tesselwick/ai-gateway/lib/provider-failure/refusals.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import type { MessageError, SessionMessageRecord } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isTooLongForGood } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { isConcurrencyRefusal } from '@tesselwick/workspace/lib/transcript/error-outcome.ts'
import { z } from 'zod'

// Decides what a session does after a step. There are few attempts, because each refused one stays in the session as a message.

/** Includes the first attempt. */
export const MAX_ATTEMPT_COUNT = 6
const LONGEST_RETRY_WAIT_MS = 10_000
/** The longest wait that a provider may ask for. Most limits are counted per minute. */
const LONGEST_ASKED_WAIT_MS = 120_000
/** How long to wait for one of the person's other requests to end, as a multiple of the first retry delay. */
export const CAPACITY_WAIT_FACTOR = 10
export const MAX_CAPACITY_WAITS = 30

type ErrorAction =
  /** Continue as after any reply. */
  | { type: 'continue' }
  | { type: 'retry' }
  /** Wait until the platform has room for another of the person's requests. */
  | { type: 'wait' }
  /** End the turn with the failed message. */
  | { type: 'stop' }
  | { type: 'error'; error: Error }

type Reply = Pick<SessionMessageRecord, 'metadata'>

/** The first rule that applies decides. */
export function getErrorAction({ metadata }: Reply): ErrorAction {
  const { error, refusedMedia } = metadata
  if (!error) return { type: 'continue' }
  const { classification, kind, shouldRetry } = error
  if (isOurConcurrencyLimit({ metadata })) return { type: 'wait' }
  if (kind === 'aborted' || kind === 'disk-full' || kind === 'repetition') return { type: 'stop' }
  // The next attempt leaves out the refused files, so it isn't the request that the provider doesn't want again.
  if (refusedMedia?.length) return { type: 'retry' }
  // Neither is the next one if the history can be cut.
  if (classification === 'context-overflow') return { type: isTooLongForGood(error) ? 'stop' : 'retry' }
  if (wasRetriedByProgram(error)) return { type: 'stop' }
  if (kind === 'api-call' && (shouldRetry === false || needsMoreMemory(error))) return { type: 'stop' }
  if (classification === 'rate-limit' || classification === 'transient') return { type: 'retry' }
  if (classification === 'auth' || classification === 'usage-limit') return { type: 'stop' }
  if (kind === 'api-call' && shouldRetry) return { type: 'retry' }
  if (classification === 'unsendable-content' || classification === 'content-policy') return { type: 'stop' }
  if (kind === 'unknown') return { type: 'error', error: new Error(error.message) }
  if (kind === 'no-such-tool' || kind === 'invalid-tool-input') return { type: 'retry' }
  return { type: kind === 'api-call' && isWorthAsking(error, isOurs({ metadata })) ? 'retry' : 'stop' }
}

/** Whether the platform refused the request because too many of the person's requests are running. */
export function isOurConcurrencyLimit({ metadata }: Reply): boolean {
  return isOurs({ metadata }) && isConcurrencyRefusal(metadata)
}

const isOurs = ({ metadata }: Reply) => metadata.aiGatewayModel?.params?.provider === OUR_MODELS.providerType

/** Whether the error comes from a Claude account, whose program has already retried it. */
const wasRetriedByProgram = ({ classification, kind, url }: MessageError) =>
  kind === 'api-call' && url?.startsWith('claude-account:') === true && (classification === 'transient' || classification === 'rate-limit')

/** Whether to retry a refusal of which only the status and body are known. */
function isWorthAsking({ responseBody, statusCode }: MessageError, ofOurs: boolean): boolean {
  const refusal = readGatewayError(responseBody)
  if (refusal?.message?.toLowerCase().includes('insufficient balance')) return false
  if (ofOurs) return refusal?.retryable !== false
  return statusCode === undefined || statusCode < 400 || statusCode > 499 || statusCode === 408 || statusCode === 409
}

const GatewayErrorSchema = z.object({ error: z.object({ message: z.string().optional(), retryable: z.boolean().optional() }) })

function readGatewayError(body: string | undefined) {
  // A body that isn't JSON comes from something in between, such as a proxy.
  return GatewayErrorSchema.safeParse(jsonOf(body ?? '')).data?.error
}

/**
 * Returns how long to wait before a retry; the first one has number 1. `askedMs` is the wait that the provider asked for, which is
 * respected within limits.
 */
export function retryWait(retry: number, baseDelayMs: number, askedMs = 0): number {
  const own = Math.min(baseDelayMs * 2 ** (retry - 1), LONGEST_RETRY_WAIT_MS)
  return askedMs > LONGEST_ASKED_WAIT_MS ? own : Math.max(own, askedMs)
}
