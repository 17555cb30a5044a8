/*
 * Sends an agent's web search to the platform and turns answers and failures into results that the
 * agent can read. `searchWeb` checks for a session, waits for a place in the workspace's limiter
 * under the chat's id, and gives the place back however the request ends. In between, `sendSearch`
 * makes the request, reads the body as text and checks it against a schema.
 */
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { ExcerptSourceSchema } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import { z } from 'zod'
import type { PlatformSearch, PlatformSearchAnswer } from '../../base/workspace-config.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { CLIENT_SESSION_ID_HEADER } from '../headers.ts'
import { readText } from '../../base/files/read-text.ts'
import { platformServices } from '../services.ts'
import { getPlatformApiHeaders } from '../headers.ts'
import { RPC_LINK } from '../platform-fetch.ts'
import { hasToken } from '../session/session-store.ts'

const WebSearchResponseSchema = z.object({ results: z.array(ExcerptSourceSchema) })
const ErrorResponseSchema = z.object({ error: z.string() })

/** A search that never ended would block its place for all others. */
const SEARCH_WITHIN_MS = 60_000
const MAX_ANSWER_BYTES = 16 * 1024 * 1024

const CANCELED: PlatformSearchAnswer = { ok: false, errorType: 'canceled', errorMessage: 'The search was canceled.' }
/**
 * An empty body is kept as `''`; the field is left out only if there was no answer to quote.
 */
const failed = (errorMessage: string, responseBody?: string): PlatformSearchAnswer => ({
  ok: false,
  errorType: 'request-failed',
  errorMessage,
  ...(responseBody !== undefined && { responseBody }),
})

/** Searches the web for an agent, using the person's account. Never throws. */
export const searchWeb: PlatformSearch = async ({ input, sessionId, signal }) => {
  // Checked before queueing, so a signed-out search never takes a place.
  if (!hasToken()) return { ok: false, errorType: 'not-authenticated', errorMessage: 'Sign in to Tesselwick to search the web.' }
  let release: (() => void) | undefined
  try {
    // The limiter rejects when the signal aborts, hence the result below. Without a limiter,
    // `release` stays undefined and the search is sent at once.
    release = await getWorkspaceConfig().hostedLimiter?.acquire({ key: sessionId, signal })
  } catch {
    return CANCELED
  }
  try {
    // The `await` matters: without it, `finally` would free the place while the request is still
    // running, and `catch` would miss its rejection.
    return await sendSearch({ input, sessionId, signal })
  } catch (error) {
    // Only the caller's signal counts as canceling. A search that runs into the time limit is
    // reported as failed.
    if (signal?.aborted) return CANCELED
    return failed(`Web search request failed: ${error instanceof Error ? error.message : 'unknown error'}.`)
  } finally {
    release?.()
  }
}

async function sendSearch({ input, sessionId, signal }: Parameters<PlatformSearch>[0]): Promise<PlatformSearchAnswer> {
  const { apiBaseUrl, systemCountry } = platformServices()
  // The minute starts once a place was given, so time in the queue doesn't count.
  const timeout = AbortSignal.timeout(SEARCH_WITHIN_MS)
  const answer = await RPC_LINK.fetch(`${apiBaseUrl()}/search`, {
    method: 'POST',
    headers: { ...getPlatformApiHeaders(), 'content-type': 'application/json', [CLIENT_SESSION_ID_HEADER]: sessionId },
    body: JSON.stringify({ ...input, userLocation: systemCountry() }),
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  })
  const body = await readText(answer, MAX_ANSWER_BYTES)
  if (!answer.ok) {
    // A 502 with an HTML page doesn't parse as JSON, so `data` is undefined and the message names
    // the status.
    const message = ErrorResponseSchema.safeParse(jsonOf(body)).data?.error ?? `Web search failed with status ${answer.status}.`
    return {
      ok: false,
      errorType: answer.status === 401 ? 'not-authenticated' : 'request-failed',
      errorMessage: message,
      responseBody: body,
    }
  }
  const { data } = WebSearchResponseSchema.safeParse(jsonOf(body))
  return data ? { ok: true, data } : failed('Web search returned an unexpected response.', body)
}
