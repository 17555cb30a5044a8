/** An error as a person can read it, with its whole text where that says more. */
type ReadableError = { message: string; raw?: string }

/** Providers send their reason as JSON, often after a line of their own. */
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
    // Other text that happens to hold a brace.
    return undefined
  }
}

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null
