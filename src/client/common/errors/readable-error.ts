/** An error in readable words. `raw` is the full text, if it says more. */
type ReadableError = { message: string; raw?: string }

/** Providers often send the reason as JSON after a line of text. */
export function readableError(error: string): ReadableError {
  const message = messageIn(error)
  return message === undefined ? { message: error } : { message, raw: error }
}

function messageIn(error: string): string | undefined {
  const start = error.indexOf('{')
  if (start < 0) return undefined
  try {
    const body: unknown = JSON.parse(error.slice(start))
    const told = isObject(body) && 'error' in body ? body.error : body
    return isObject(told) && typeof told.message === 'string' ? told.message : undefined
  } catch {
    // The text wasn't JSON, it only contained a brace.
    return undefined
  }
}

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null
