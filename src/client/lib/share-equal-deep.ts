/**
 * `next`, with every part that equals its counterpart in `previous` replaced by that counterpart, so that what is memoized
 * on it holds. Unlike the query cache's own sharing it also keeps dates, without which a record that holds one is new at every read.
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
  // Built from entries, so that a key named "__proto__" stays a key.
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
