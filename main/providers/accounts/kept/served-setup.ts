/*
 * Asks the platform's API, with anonymous headers, for a provider's sign-in setup and checks the
 * answer against the caller's schema. A failed request, an error status or an answer that doesn't
 * fit ends as undefined with a logged warning, not as a throw.
 */
import type { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { platformServices } from '../../../platform/services.ts'
import { getAnonymousPlatformApiHeaders } from '../../../platform/headers.ts'
import { readJson } from '../../../platform/requests/read-json.ts'

export const FETCH_TIMEOUT_MS = 15_000

type Served<Setup> = { path: string; provider: string; schema: z.ZodType<Setup>; signal?: AbortSignal | undefined }

/** The data for signing in to a provider's accounts, as served by the platform. Undefined if it can't be fetched. */
export async function fetchServedSetup<Setup>({ path, provider, schema, signal }: Served<Setup>): Promise<Setup | undefined> {
  const base = platformServices().apiBaseUrl()
  if (!base) return undefined
  const limit = AbortSignal.timeout(FETCH_TIMEOUT_MS)
  try {
    const response = await fetch(base + path, {
      headers: getAnonymousPlatformApiHeaders(),
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    })
    if (!response.ok) {
      // The body won't be read, so it is canceled to free the connection.
      await response.body?.cancel()
      logger.warn(`${provider} sign-in setup answered ${response.status}`)
      return undefined
    }
    const read = schema.safeParse(await readJson(response))
    if (read.success) return read.data
    logger.warn(`${provider} sign-in setup failed validation`, read.error)
  } catch (error) {
    // Silent if the caller itself gave up. A timeout aborts `limit` and not `signal`, so it is
    // still logged.
    if (!signal?.aborted) logger.warn(`${provider} sign-in setup could not be fetched`, error)
  }
  return undefined
}
