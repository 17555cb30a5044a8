/**
 * The result of an operation that can fail in an expected way: a value or a typed error.
 * Throw only for bugs.
 */
export type Result<Value, Failure = Error> = { ok: true; value: Value } | { ok: false; error: Failure }

export function ok(): Result<void, never>
export function ok<Value>(value: Value): Result<Value, never>
export function ok(value?: unknown): Result<unknown, never> {
  return { ok: true, value }
}

export function fail<Failure>(error: Failure): Result<never, Failure> {
  return { ok: false, error }
}

/** Returns the value or throws the error. For callers that treat this failure as a bug. */
export function unwrap<Value>(result: Result<Value, unknown>): Value {
  if (result.ok) return result.value
  throw result.error
}
