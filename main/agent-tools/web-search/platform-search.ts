/*
 * Asks the platform for search results and turns its reply into the answer shape that the other
 * search backends share. One outer function decides whether and when to ask again, and an inner
 * one makes a single request and records it as activity. An answer that only the person can
 * resolve is returned without another attempt. Other failures get one more attempt, or a series of
 * growing waits if the platform is busy and the caller wants to wait.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { recordActivity } from '@tesselwick/workspace/lib/activity/requests/record-activity.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { cacheSessionFor } from '../../platform/headers.ts'
import { getWorkspaceConfig, type PlatformSearch } from '../../base/workspace-config.ts'
import type { SearchAnswer, SearchCall } from './search-results.ts'

const PLATFORM_SEARCH_MODEL = 'tesselwick/search'

/** Errors that only the person can resolve. */
export const USER_ACTIONABLE: readonly string[] = ['canceled', 'not-authenticated']
/**
 * Four waits allow up to five requests. They add up to 15 seconds, or at most 22.5 with the random
 * part.
 */
const BUSY_RETRY_DELAYS_MS = [1000, 2000, 4000, 8000]
const RETRY_DELAY_MS = 500

type Options = { isWaitingOutBusy: boolean; waits?: { busy: readonly number[]; other: number } }

/** Searches with the platform, on the person's account. If no other backend can search, waits while the platform is busy. */
export async function searchWithPlatform(
  call: SearchCall,
  { isWaitingOutBusy, waits = { busy: BUSY_RETRY_DELAYS_MS, other: RETRY_DELAY_MS } }: Options,
): Promise<SearchAnswer> {
  let answer = await requestPlatformSearch(call)
  if (answer.ok || USER_ACTIONABLE.includes(answer.errorType)) return answer
  // The second answer is final, even if it says that the platform is busy. If the search is
  // stopped during the wait, the first failure is returned.
  if (!answer.busy) return (await waited(waits.other, call.signal)) ? requestPlatformSearch(call) : answer
  // A caller that has other backends to turn to gets the busy answer at once, because the loop
  // then has no delays.
  for (const delay of isWaitingOutBusy ? waits.busy : []) {
    // The random part spreads out calls that were turned away at the same moment.
    if (!(await waited(delay * (1 + Math.random() / 2), call.signal))) break
    answer = await requestPlatformSearch(call)
    // A failure of another kind ends the waiting without a further attempt.
    if (answer.ok || !answer.busy) break
  }
  return answer
}

/** Waits. Returns false as soon as the search is stopped. */
export const waited = (ms: number, signal: AbortSignal): Promise<boolean> => pause(ms, true, { signal }).catch(() => false)

async function requestPlatformSearch({ chatId, query, sessionId, signal }: SearchCall): Promise<SearchAnswer> {
  // The wall clock dates the record, while the monotonic clock measures the duration, so a clock
  // change can't distort it.
  const [startedAt, start] = [Date.now(), performance.now()]
  const cacheSession = cacheSessionFor({ chatId: chatId as ChatId, sessionId: sessionId as SessionId })
  const answer = await (getWorkspaceConfig().webSearch ?? signedOut)({ input: { query }, sessionId: cacheSession, signal })
  // Runs for each attempt, so a search that was retried leaves several records.
  recordActivity(
    { chatId, connection: OUR_PROVIDER_CONFIG, kind: 'search', purpose: 'web-search', sessionId },
    {
      durationMs: performance.now() - start,
      error: answer.ok ? null : answer.errorMessage,
      modelRequested: PLATFORM_SEARCH_MODEL,
      startedAt,
      status: answer.ok ? 'finished' : signal.aborted ? 'stopped' : 'failed',
    },
  )
  if (answer.ok) return { ok: true, results: { kind: 'excerpts', sources: answer.data.results } }
  const { errorMessage, errorType, responseBody } = answer
  return {
    ok: false,
    busy: isBusy(responseBody),
    errorMessage,
    errorType: errorType === 'request-failed' ? 'api-call' : errorType,
    ...(responseBody !== undefined && { responseBody }),
  }
}

/**
 * Takes the place of the platform's search when none is configured. Its error type is in
 * `USER_ACTIONABLE`, so it isn't retried.
 */
const signedOut: PlatformSearch = () =>
  Promise.resolve({ ok: false, errorType: 'not-authenticated', errorMessage: 'Sign in to Tesselwick to search the web.' })

/**
 * Either shape is enough. Other keys are ignored, so `{ busy: true, error: 'Too busy' }` matches
 * the first.
 */
const BusySchema = z.union([
  z.object({ busy: z.literal(true) }),
  z.object({ error: z.object({ code: z.enum(['busy', 'concurrency-limit', 'rate-limit']) }) }),
])

function isBusy(responseBody = ''): boolean {
  // The answer is not the platform's, but from something in between, such as a proxy.
  return BusySchema.safeParse(jsonOf(responseBody)).success
}
