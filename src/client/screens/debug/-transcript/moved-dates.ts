/**
 * A copy of a value in which every date is moved by `byMs` milliseconds. References to the same object stay the same in the copy. Pass the
 * same `moved` to keep this across several calls.
 */
export function movedDates<Value>(value: Value, byMs: number, moved = new WeakMap<object, unknown>()): Value {
  const move = (from: unknown): unknown => {
    if (typeof from !== 'object' || from === null) return from
    if (moved.has(from)) return moved.get(from)
    const copy = copied(from, byMs, move)
    moved.set(from, copy)
    return copy
  }
  return move(value) as Value
}

function copied(from: object, byMs: number, move: (value: unknown) => unknown): unknown {
  if (from instanceof Date) return new Date(from.getTime() + byMs)
  if (Array.isArray(from)) return from.map(move)
  const prototype: unknown = Object.getPrototypeOf(from)
  if (prototype !== Object.prototype && prototype !== null) return from
  return Object.fromEntries(Object.entries(from).map(([key, value]) => [key, move(value)]))
}
