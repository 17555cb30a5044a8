import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import type { MessageError, SessionMessageRecord } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isConcurrencyRefusal } from '@tesselwick/workspace/lib/transcript/error-outcome.ts'
import { z } from 'zod'

// What a session does about a step's outcome. Every refused attempt stays in the session as a message of
// its own, so there are few.

/** The first attempt included. */
export const MAX_ATTEMPT_COUNT = 6
const LONGEST_RETRY_WAIT_MS = 10_000
/** A provider may ask for more, up to this: limits are mostly counted by the minute. */
const LONGEST_ASKED_WAIT_MS = 120_000
/** A wait for one of the person's other requests to end, as a multiple of the first wait before a retry. */
export const CAPACITY_WAIT_FACTOR = 10
export const MAX_CAPACITY_WAITS = 30

type ErrorAction =
  /** Go on as after any reply. */
  | { type: 'continue' }
  | { type: 'retry' }
  /** Wait until our platform has room for another request of the person's. */
  | { type: 'wait' }
  /** The failed message is the turn's last word. */
  | { type: 'stop' }
  | { type: 'error'; error: Error }

type Reply = Pick<SessionMessageRecord, 'metadata'>

/** The first rule that holds decides. */
export function getErrorAction({ metadata }: Reply): ErrorAction {
  const { error, refusedMedia } = metadata
  if (!error) return { type: 'continue' }
  const { classification, kind, shouldRetry } = error
  if (isOurConcurrencyLimit({ metadata })) return { type: 'wait' }
  if (kind === 'aborted' || kind === 'disk-full' || kind === 'repetition') return { type: 'stop' }
  if (wasRetriedByProgram(error)) return { type: 'stop' }
  if (kind === 'api-call' && shouldRetry === false) return { type: 'stop' }
  if (classification === 'rate-limit' || classification === 'transient') return { type: 'retry' }
  if (classification === 'auth' || classification === 'usage-limit') return { type: 'stop' }
  if (kind === 'api-call' && shouldRetry) return { type: 'retry' }
  // The next attempt leaves those files out.
  if (refusedMedia?.length) return { type: 'retry' }
  if (classification === 'unsendable-content' || classification === 'content-policy') return { type: 'stop' }
  if (classification === 'context-overflow') return { type: 'retry' }
  if (kind === 'unknown') return { type: 'error', error: new Error(error.message) }
  if (kind === 'no-such-tool' || kind === 'invalid-tool-input') return { type: 'retry' }
  return { type: kind === 'api-call' && isWorthAsking(error, isOurs({ metadata })) ? 'retry' : 'stop' }
}

/** Whether our platform turned the request away because too many of the person's own are running. */
export function isOurConcurrencyLimit({ metadata }: Reply): boolean {
  return isOurs({ metadata }) && isConcurrencyRefusal(metadata)
}

const isOurs = ({ metadata }: Reply) => metadata.aiGatewayModel?.params?.provider === OUR_MODELS.providerType

/** The program behind a Claude account asks again by itself before it gives up. */
const wasRetriedByProgram = ({ classification, kind, url }: MessageError) =>
  kind === 'api-call' && url?.startsWith('claude-account:') === true && (classification === 'transient' || classification === 'rate-limit')

/** A refusal that nothing is known of but its status and body. */
function isWorthAsking({ responseBody, statusCode }: MessageError, ofOurs: boolean): boolean {
  const refusal = readGatewayError(responseBody)
  if (refusal?.message?.toLowerCase().includes('insufficient balance')) return false
  if (ofOurs) return refusal?.retryable !== false
  return statusCode === undefined || statusCode < 400 || statusCode > 499 || statusCode === 408 || statusCode === 409
}

const GatewayErrorSchema = z.object({ error: z.object({ message: z.string().optional(), retryable: z.boolean().optional() }) })

function readGatewayError(body: string | undefined) {
  // No JSON: a page of something in between.
  return GatewayErrorSchema.safeParse(jsonOf(body ?? '')).data?.error
}

/** How long to wait before the retry of that number, the first being 1. `askedMs`: as long as the provider asked for, within reason. */
export function retryWait(retry: number, baseDelayMs: number, askedMs = 0): number {
  const own = Math.min(baseDelayMs * 2 ** (retry - 1), LONGEST_RETRY_WAIT_MS)
  return askedMs > LONGEST_ASKED_WAIT_MS ? own : Math.max(own, askedMs)
}
