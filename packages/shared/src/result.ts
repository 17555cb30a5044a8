/**
 * What an operation answers that can fail in an expected way: a value or a typed error.
 * Throwing is left to faults of ours.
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

/** The value, or the error thrown: for callers to whom this failure would be a fault. */
export function unwrap<Value>(result: Result<Value, unknown>): Value {
  if (result.ok) return result.value
  throw result.error
}
