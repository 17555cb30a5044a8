/**
 * Returns `next`, but reuses every part of `previous` that is equal, so that memoized results stay valid. Unlike the query cache's own
 * sharing, this also works for dates. Otherwise a record with a date would be new at every read.
 */
export function shareEqualDeep<Value>(previous: unknown, next: Value): Value
export function shareEqualDeep(previous: unknown, next: unknown): unknown {
  if (previous === next) return previous
  if (previous instanceof Date && next instanceof Date) return previous.getTime() === next.getTime() ? previous : next
  if (Array.isArray(previous) && Array.isArray(next)) {
    const shared = next.map((item, index) => shareEqualDeep(previous[index], item))
    return shared.length === previous.length && shared.every((item, index) => item === previous[index]) ? previous : shared
  }
  if (!isPlainObject(previous) || !isPlainObject(next)) return next
  const keys = Object.keys(next)
  // `fromEntries` keeps a key named "__proto__" as an ordinary key.
  const shared = Object.fromEntries(
    keys.map((key) => [key, shareEqualDeep(Object.hasOwn(previous, key) ? previous[key] : undefined, next[key])]),
  )
  const isSame =
    keys.length === Object.keys(previous).length && keys.every((key) => Object.hasOwn(previous, key) && shared[key] === previous[key])
  return isSame ? previous : shared
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false
  const parent: unknown = Object.getPrototypeOf(value)
  return parent === null || parent === Object.prototype
}
