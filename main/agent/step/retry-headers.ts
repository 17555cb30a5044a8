type Headers = Readonly<Record<string, string | undefined>>

/** What a failed response says about asking again. */
export function readRetryHeaders(headers: Headers | undefined, now: number = Date.now()): { shouldRetry?: boolean; retryAfterMs?: number } {
  const named = new Map(Object.entries(headers ?? {}).map(([name, value]) => [name.toLowerCase(), value]))
  const said = named.get('x-should-retry')
  return {
    ...((said === 'true' || said === 'false') && { shouldRetry: said === 'true' }),
    ...retryAfter({ 'retry-after-ms': named.get('retry-after-ms'), 'retry-after': named.get('retry-after') }, now),
  }
}

/** The wait that a failed response asks for: in milliseconds, in seconds, or until a moment. */
function retryAfter(given: { 'retry-after-ms'?: string; 'retry-after'?: string }, now: number): { retryAfterMs?: number } {
  const exact = Number.parseFloat(given['retry-after-ms'] ?? '')
  if (Number.isFinite(exact) && exact >= 0) return { retryAfterMs: exact }
  const text = given['retry-after']
  if (text === undefined) return {}
  const seconds = Number.parseFloat(text)
  const wait = Number.isNaN(seconds) ? Date.parse(text) - now : seconds * 1000
  return Number.isFinite(wait) ? { retryAfterMs: Math.max(0, wait) } : {}
}
