type Fields = Record<string, unknown>

/**
 * Whether two values of plain data are equal. Lists and objects are compared field by field and dates by their instant; an undefined field
 * equals a missing one. Uses a list instead of recursion, so no nesting is too deep.
 */
export function deepEqual(one: unknown, other: unknown): boolean {
  const pairs: [unknown, unknown][] = [[one, other]]
  for (let pair = pairs.pop(); pair; pair = pairs.pop()) {
    const [a, b] = pair
    if (Object.is(a, b)) continue
    if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
    if (Object.getPrototypeOf(a) !== Object.getPrototypeOf(b)) return false
    if (a instanceof Date) {
      if (!Object.is(a.getTime(), (b as Date).getTime())) return false
    } else if (Array.isArray(a)) {
      const list = b as unknown[]
      if (a.length !== list.length) return false
      for (let at = 0; at < a.length; at++) if (a[at] !== list[at]) pairs.push([a[at], list[at]])
    } else if (!pushFields(a as Fields, b as Fields, pairs)) return false
  }
  return true
}

function pushFields(a: Fields, b: Fields, pairs: [unknown, unknown][]): boolean {
  for (const key of Object.keys(a)) {
    if (a[key] === b[key] && Object.hasOwn(b, key)) continue
    if (a[key] === undefined) continue
    if (!Object.hasOwn(b, key)) return false
    pairs.push([a[key], b[key]])
  }
  return Object.keys(b).every((key) => b[key] === undefined || Object.hasOwn(a, key))
}
