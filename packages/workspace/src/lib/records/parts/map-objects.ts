export type ObjectChange = (object: Record<string, unknown>) => unknown

/**
 * The value with `change` applied to every object in it, innermost first; never to a list. Where
 * nothing changes, the answer is the very value that was given.
 */
export async function mapObjects(value: unknown, change: ObjectChange): Promise<unknown> {
  return walk(value, change)
}

/** Answers a promise only where `change` did: most values hold nothing to wait for, and some are large. */
function walk(value: unknown, change: ObjectChange): unknown {
  if (Array.isArray(value)) {
    return then(all(value.map((item) => walk(item, change))), (items) => (isSame(items, value) ? value : items))
  }
  if (!isPlainObject(value)) return value
  const before = Object.values(value)
  return then(all(before.map((member) => walk(member, change))), (members) => {
    const names = Object.keys(value)
    return change(isSame(members, before) ? value : Object.fromEntries(members.map((member, index) => [names[index], member])))
  })
}

const all = (values: unknown[]): unknown[] | Promise<unknown[]> =>
  values.some((value) => value instanceof Promise) ? Promise.all(values) : values

const then = (values: unknown[] | Promise<unknown[]>, next: (values: unknown[]) => unknown) =>
  values instanceof Promise ? values.then(next) : next(values)

const isSame = (one: unknown[], other: unknown[]) => one.every((value, index) => Object.is(value, other[index]))

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}
