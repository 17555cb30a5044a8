/** What is shown of one thrown value. */
type ErrorInformation = { message: string; stack?: string; cause?: unknown; code?: string }

const UNKNOWN = 'An unexpected error occurred. Please try again.'

export function extractErrorInfo(error: unknown): ErrorInformation {
  const isError = error instanceof Error
  const code = memberOf(error, 'code')
  return {
    message: isError ? error.message : typeof error === 'string' ? error : UNKNOWN,
    ...(isError && error.stack && { stack: error.stack }),
    ...(isError && error.cause !== undefined && { cause: error.cause }),
    ...(typeof code === 'string' && { code }),
  }
}

/** The errors in a thrown value, which may be a list of them. */
export const normalizeErrors = (error: unknown): unknown[] =>
  Array.isArray(error) ? error.filter((one) => one !== undefined && one !== null) : [error]

export function formatCause(cause: unknown): string {
  if (typeof cause === 'string') return cause
  if (cause instanceof Error) return cause.message
  try {
    return JSON.stringify(cause) ?? String(cause)
  } catch {
    return Object.prototype.toString.call(cause) // The value refers to itself.
  }
}

function memberOf(value: unknown, name: string): unknown {
  if (typeof value !== 'object' || value === null) return undefined
  try {
    return (value as Record<string, unknown>)[name]
  } catch {
    return undefined // The property has a getter that throws.
  }
}
