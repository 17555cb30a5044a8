const MAX_CAUSE_DEPTH = 5
const REQUEST_FAILURES = ['fetch failed', 'Failed to fetch', 'Load failed', 'network error', 'terminated']
const ENGINE_PREFIX = 'net::ERR_'
const NAMES = ['TimeoutError', 'ConnectTimeoutError', 'HeadersTimeoutError', 'BodyTimeoutError']
const CODES = [
  'EAI_AGAIN',
  'EAI_FAIL',
  'ECONNABORTED',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTDOWN',
  'EHOSTUNREACH',
  'ENETDOWN',
  'ENETUNREACH',
  'ENOTFOUND',
  'ETIMEDOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_SOCKET',
]

/**
 * Whether an error, or one of its causes, only means that the server couldn't be reached. That is a problem of the person's network, not of
 * the app.
 */
export function isExpectedNetworkError(error: unknown): boolean {
  try {
    let at = error
    for (let depth = 0; depth <= MAX_CAUSE_DEPTH && at instanceof Error; depth++) {
      const { message, name, code } = at as NodeJS.ErrnoException
      if (at instanceof TypeError && REQUEST_FAILURES.includes(message)) return true
      if (message.startsWith(ENGINE_PREFIX) || NAMES.includes(name) || (code !== undefined && CODES.includes(code))) return true
      at = at.cause
    }
  } catch {
    // If the error can't be examined, record it.
  }
  return false
}
