import { createHash } from 'node:crypto'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import { publicAddress } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { keepLatest } from '../../../src/shared/keep-latest.ts'
import { readText } from '../../base/files/read-text.ts'
import { sendToProvider } from './send-to-provider.ts'

const REQUEST_TIMEOUT = 15_000
const CACHE_TTL = 5 * 60_000
const ERROR_CACHE_TTL = 10_000
const MAX_CACHED = 100
/** The longest model lists take a few megabytes. */
const MAX_ANSWER_BYTES = 50 * 1024 * 1024

type Answer = Result<unknown, InstanceType<typeof TypedError.Fetch>>
type Request = { cache?: boolean; headers: Headers; url: string }

/** `until` is a monotonic time, so that setting the clock back doesn't keep a failure cached. */
const cached = new Map<string, { answer: Answer; until: number }>()
const inFlight = new Map<string, Promise<Answer>>()

/** Reads JSON from a provider. Failures are returned, not thrown, and identical simultaneous calls share one request. */
export async function fetchJson({ cache = true, headers, url }: Request): Promise<Answer> {
  const key = createCacheKey(url, headers)
  const kept = cache ? cached.get(key) : undefined
  if (kept && kept.until > performance.now()) return kept.answer

  const request = inFlight.get(key) ?? read(url, headers).finally(() => inFlight.delete(key))
  inFlight.set(key, request)
  const answer = await request
  if (cache) keep(key, answer)
  return answer
}

/** Forgets cached failures, so that the next calls ask again. */
export function forgetFailures(): void {
  for (const [key, { answer }] of cached) if (!answer.ok) cached.delete(key)
}

async function read(url: string, headers: Headers): Promise<Answer> {
  const shown = publicAddress(url)
  try {
    const response = await sendToProvider({ url, headers, method: 'GET', signal: AbortSignal.timeout(REQUEST_TIMEOUT) })
    if (!response.ok) {
      await response.body?.cancel()
      const { status, statusText } = response
      return fail(new TypedError.Fetch(`Failed to fetch from ${shown}: ${status} ${statusText}`, { status }))
    }
    return ok(JSON.parse(await readText(response, MAX_ANSWER_BYTES)) as unknown)
  } catch (cause) {
    return fail(new TypedError.Fetch(`Failed to fetch from ${shown}`, { cause }))
  }
}

const keep = (key: string, answer: Answer) =>
  keepLatest(cached, key, { answer, until: performance.now() + (answer.ok ? CACHE_TTL : ERROR_CACHE_TTL) }, MAX_CACHED)

/** Hashed, because the headers contain providers' keys, of which no copy may be kept. */
function createCacheKey(url: string, headers: Headers): string {
  return createHash('sha256')
    .update(JSON.stringify([url, ...headers]))
    .digest('base64')
}
