/** A thrown value as plain JSON of limited size. Windows send errors in this form, and error events are built from it. */
export type SerializedError = {
  /** The error's name, or "Error" if something other than an error was thrown. */
  type: string
  /**
   * For an error this is its message, or an empty string if it has none that is text. For anything
   * else it describes what was thrown.
   */
  value: string
  stack?: string
  /** The error's additional properties. */
  data?: Record<string, unknown>
  /** The errors it links to; `source` is "cause", "errors[<i>]", "error" or "suppressed". */
  links?: { error: SerializedError; source: string }[]
  /** The thrown value wasn't an error. */
  synthetic?: true
}

/**
 * Counts the thrown error itself too, so at most nine others are linked, in the whole tree and not
 * per level.
 */
const LINKED_ERROR_LIMIT = 10
const MAX_STRING_LENGTH = 2000
const MAX_PROPERTIES = 50
/** The most values to print for one value, or for one thrown error and all the errors that it links to. */
const MAX_PRINTED = 1000
const DEFAULT_DEPTH = 3
/**
 * Levels below each property of an error. With 2, a property holding `{ a: { b: { c: 1 } } }`
 * becomes `{ a: { b: '[Object]' } }`.
 */
const DATA_DEPTH = 2
const MAX_MESSAGE_LENGTH = 16_000
const MAX_STACK_LENGTH = 32_000
const MAX_KEYS_LENGTH = 40
/**
 * The first three have fields of their own in the result. Assigning to `__proto__` would change
 * the prototype of `data` instead of adding a property.
 */
const STANDARD_KEYS = ['name', 'message', 'stack', '__proto__']

/** Never throws, whatever was thrown. Properties that can't be read are left out. */
export function serializeError(thrown: unknown): SerializedError {
  const budget: Budget = { left: LINKED_ERROR_LIMIT, walk: newWalk() }
  if (isError(thrown)) return serializeOne(thrown, budget)
  const isObject = typeof thrown === 'object' && thrown !== null
  // `normalize` starts a walk of its own, so printing the object takes nothing from the budget of
  // an error found inside it.
  const printed = isObject ? { __serialized__: normalize(thrown) } : undefined
  // An object such as `{ reason: someError }` is reported as the first error among its own
  // properties, which has a more useful stack and message than the wrapper.
  const held = isObject
    ? ownKeys(thrown)
        .map((key) => read(thrown, key))
        .find(isError)
    : undefined
  if (held) {
    const error = serializeOne(held, budget)
    return { ...error, data: { ...error.data, ...printed } }
  }
  // Its frames show where `serializeError` was called, as a value that isn't an error carries no
  // record of where it was thrown.
  const stack = new Error('Not an error').stack
  return {
    ...(printed && { data: printed }),
    stack,
    synthetic: true,
    type: 'Error',
    value: cut(describeNonError(thrown), MAX_MESSAGE_LENGTH),
  }
}

/**
 * One object is passed along and changed by all the calls for a thrown value, so what one error
 * uses up is gone for the next.
 */
type Budget = { left: number; walk: Walk }

function serializeOne(error: object, budget: Budget): SerializedError {
  // Must come before any link is followed. There is no check for cycles: an error that is its own
  // cause is repeated until this count reaches zero, which ends the recursion.
  budget.left--
  const data = dataOf(error, budget.walk)
  const links: NonNullable<SerializedError['links']> = []
  const follow = (linked: unknown, source: string) => {
    if (budget.left > 0 && isError(linked)) links.push({ error: serializeOne(linked, budget), source })
  }

  const cause = read(error, 'cause')
  // `new Error(text, { cause })` makes `cause` a property that isn't enumerable, so `dataOf`
  // doesn't see it and it has to be read by name.
  if (cause !== undefined && !isError(cause)) data.cause = visit(cause, DATA_DEPTH, budget.walk)
  follow(cause, 'cause')
  const members = read(error, 'errors')
  // The list may also contain millions of values that aren't errors.
  const count = isList(members) ? Math.min(Number(read(members, 'length')) || 0, MAX_PROPERTIES) : 0
  for (let i = 0; i < count && budget.left > 0; i++) follow(read(members as object, i), `errors[${i}]`)
  const suppressed = read(error, 'suppressed')
  const over = read(error, 'error')
  // JavaScript's `SuppressedError` has both: `error` is the newer one, and `suppressed` is the one
  // it replaced.
  if (over !== undefined && suppressed !== undefined) {
    follow(over, 'error')
    follow(suppressed, 'suppressed')
  }

  const stack = readText(error, 'stack')
  return {
    ...(Object.keys(data).length > 0 && { data }),
    ...(links.length > 0 && { links }),
    ...(stack !== undefined && { stack: cutStack(stack) }),
    type: cut(readText(error, 'name') || 'Error', MAX_STRING_LENGTH),
    value: cut(readText(error, 'message') ?? '', MAX_MESSAGE_LENGTH),
  }
}

/**
 * Takes the error's own properties first and then those of its `toJSON` result, which only add
 * names that aren't there yet.
 */
function dataOf(error: object, walk: Walk): Record<string, unknown> {
  const data: Record<string, unknown> = {}
  const take = (from: object) => {
    for (const key of ownKeys(from).slice(0, MAX_PROPERTIES)) {
      if (STANDARD_KEYS.includes(key) || Object.hasOwn(data, key)) continue
      const value = read(from, key)
      // Linked errors are left to `serializeOne`, which would otherwise report them a second time.
      const isLink = (['cause', 'error', 'suppressed'].includes(key) && isError(value)) || (key === 'errors' && isList(value))
      if (!isLink) data[key] = visit(value, DATA_DEPTH, walk)
    }
  }
  take(error)
  const form = jsonForm(error)
  if (typeof form?.value === 'object' && form.value !== null) take(form.value)
  return data
}

function describeNonError(thrown: unknown): string {
  if (typeof thrown === 'string') return thrown
  if (typeof thrown !== 'object' || thrown === null) return `Non-Error exception captured with value: ${plainText(thrown)}`
  const [name, message] = [readText(thrown, 'name'), readText(thrown, 'message')]
  if (name !== undefined) return `'${name}' captured as exception${message === undefined ? '' : ` with message '${message}'`}`
  if (message !== undefined) return message
  const type = className(thrown)
  return `${type === 'Object' ? type : `'${type}'`} captured as exception with keys: ${keysForMessage(thrown)}`
}

/**
 * Joins sorted names while they fit. Three names of 15 characters would make 15, 32 and then 49,
 * which is over 40, so two are shown with "…". A first name that is too long by itself is cut.
 */
function keysForMessage(value: object): string {
  const keys = ownKeys(value).sort()
  if (!keys.length) return '[object has no keys]'
  let text = ''
  for (const name of keys) {
    const longer = text ? `${text}, ${name}` : name
    if (longer.length > MAX_KEYS_LENGTH) return `${text || name.slice(0, MAX_KEYS_LENGTH)}…`
    text = longer
  }
  return text
}

function className(value: unknown): string {
  const maker = typeof value === 'object' && value !== null ? read(value, 'constructor') : undefined
  return (typeof maker === 'function' && readText(maker, 'name')) || 'Object'
}

/** Any value as JSON, at most `depth` levels deep. Never throws. */
export function normalize(value: unknown, depth = DEFAULT_DEPTH): unknown {
  return visit(value, depth, newWalk())
}

/**
 * `path` contains the objects that are being printed right now, from the outermost inwards, not
 * all that were seen. An object that appears twice side by side is therefore printed twice, and
 * only a real cycle is marked.
 */
type Walk = { path: Set<object>; left: number }
const newWalk = (): Walk => ({ path: new Set(), left: MAX_PRINTED })

function visit(value: unknown, depth: number, walk: Walk, isJsonForm = false): unknown {
  // Only counts; `visitInside` and the loops check it. It can fall below zero, because a value
  // already begun is still printed.
  walk.left--
  if (value === null || typeof value === 'boolean') return value
  if (typeof value === 'number') return Number.isFinite(value) ? value : `[${value}]`
  if (typeof value === 'string') return cut(value, MAX_STRING_LENGTH)
  // `JSON.stringify` throws on a BigInt, so it has to become text.
  if (typeof value === 'bigint') return `[BigInt: ${value}]`
  if (typeof value === 'function') return `[Function: ${readText(value, 'name') || '<anonymous>'}]`
  if (typeof value !== 'object') return `[${plainText(value)}]`
  if (walk.path.has(value)) return '[Circular ~]'
  try {
    // Comes before `toJSON`, because dates and URLs have that method too.
    const printed = printWhole(value)
    if (printed !== undefined) return cut(printed, MAX_STRING_LENGTH)
    // The result of `toJSON` is printed without calling its own `toJSON`, which could go on for ever.
    const form = isJsonForm ? undefined : jsonForm(value)
    // The form takes the place of the value, so it gets the same depth. If `toJSON` returns a new
    // object that contains the value again, the falling depth ends the recursion.
    if (form) return visit(form.value, depth, walk, true)
    return visitInside(value, depth, walk)
  } catch {
    return `[${className(value)}]`
  }
}

/** Prints objects that have a single text form of their own. */
function printWhole(value: object): string | undefined {
  // An error inside other data is one line, without its stack or links.
  if (isError(value)) return `${readText(value, 'name') || 'Error'}: ${readText(value, 'message') ?? ''}`
  // `toISOString` throws on an invalid date.
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? '[Invalid Date]' : value.toISOString()
  if (value instanceof RegExp || value instanceof URL) return String(value)
  const isBytes = ArrayBuffer.isView(value) || value instanceof ArrayBuffer
  return isBytes ? `[${className(value)}(${value.byteLength} bytes)]` : undefined
}

function visitInside(value: object, depth: number, walk: Walk): unknown {
  if (depth <= 0 || walk.left <= 0) return isList(value) ? '[Array]' : `[${className(value)}]`
  walk.path.add(value)
  try {
    if (isList(value)) return visitItems(value.length, (index) => read(value, index), depth, walk)
    if (value instanceof Set) {
      const items = value.values()
      // The index is ignored and the iterator moves on by one, which works because `visitItems`
      // asks for each item once and in order.
      return visitItems(value.size, () => items.next().value, depth, walk)
    }
    if (value instanceof Map) {
      const entries = value.entries()
      // Reading values can run foreign code that shrinks the map, so the iterator may end before
      // `size` entries.
      return visitEntries(value.size, () => entries.next().value ?? ['', undefined], depth, walk)
    }
    const keys = ownKeys(value)
    return visitEntries(keys.length, (index) => [keys[index], read(value, keys[index])], depth, walk)
  } finally {
    // Also runs after an exception. Otherwise a later appearance of the object would be called
    // circular.
    walk.path.delete(value)
  }
}

function visitItems(size: number, item: (index: number) => unknown, depth: number, walk: Walk) {
  const printed: unknown[] = []
  while (printed.length < Math.min(size, MAX_PROPERTIES) && walk.left > 0) printed.push(visit(item(printed.length), depth - 1, walk))
  // Of 120 items, 50 are printed and "[70 more]" follows, or fewer if the walk's budget runs out
  // first.
  if (printed.length < size) printed.push(`[${size - printed.length} more]`)
  return printed
}

function visitEntries(size: number, entry: (index: number) => [unknown, unknown], depth: number, walk: Walk) {
  const printed: [string, unknown][] = []
  while (printed.length < Math.min(size, MAX_PROPERTIES) && walk.left > 0) {
    const [key, value] = entry(printed.length)
    const name = typeof key === 'object' && key !== null ? `[${className(key)}]` : String(key)
    printed.push([cut(name, MAX_STRING_LENGTH), visit(value, depth - 1, walk)])
  }
  if (printed.length < size) printed.push(['[more]', `${size - printed.length} more properties`])
  // Defines each name as an own property, so even `__proto__` is ordinary data here.
  return Object.fromEntries(printed)
}

/** All properties of foreign objects are read here: if a getter or proxy throws, the result is undefined. */
function read(value: object, key: PropertyKey): unknown {
  try {
    return (value as Record<PropertyKey, unknown>)[key]
  } catch {
    return undefined
  }
}

function readText(value: object, key: PropertyKey): string | undefined {
  const text = read(value, key)
  return typeof text === 'string' ? text : undefined
}

function plainText(value: unknown): string {
  try {
    return String(value as string | symbol)
  } catch {
    return typeof value
  }
}

function ownKeys(value: object): string[] {
  try {
    // For a buffer, every single byte would be a key.
    return ArrayBuffer.isView(value) ? [] : Object.keys(value)
  } catch {
    return []
  }
}

/**
 * The result is wrapped so that a `toJSON` that returns undefined differs from one that is missing
 * or throws.
 */
function jsonForm(value: object): { value: unknown } | undefined {
  const form = read(value, 'toJSON')
  if (typeof form !== 'function') return undefined
  try {
    return { value: form.call(value) }
  } catch {
    return undefined
  }
}

function isError(value: unknown): value is Error {
  try {
    // `instanceof` fails for errors from another realm, such as a frame or a `vm` context; their
    // tag still tells. Either check can throw on a proxy.
    return value instanceof Error || Object.prototype.toString.call(value) === '[object Error]'
  } catch {
    return false
  }
}

function isList(value: unknown): value is unknown[] {
  try {
    // Throws on a revoked proxy.
    return Array.isArray(value)
  } catch {
    return false
  }
}

function cut(text: string, length: number) {
  return text.length > length ? `${text.slice(0, length)}…` : text
}

/** The stack frames come last, after a message of any length. */
function cutStack(stack: string) {
  if (stack.length <= MAX_STACK_LENGTH) return stack
  const end = stack.slice(-MAX_STACK_LENGTH / 2)
  // Keeps 16,000 characters from each end. The second part begins at its first line break, so that
  // no frame is shown by half; without a line break it is kept whole.
  return `${stack.slice(0, MAX_STACK_LENGTH / 2)}…${end.slice(Math.max(0, end.indexOf('\n')))}`
}
