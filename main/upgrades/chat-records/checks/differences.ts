import { inspect } from 'node:util'

/** A place where two readings differ. */
export type Difference = {
  /** Describes the place well enough to find it in the chat. */
  path: string
  /** The value in the old store, and the one in the records. */
  old: string | undefined
  new: string | undefined
}

/** Enough to show where to look. The list needn't be complete. */
export const MOST_DIFFERENCES = 50
const SHOWN_CHARACTERS = 200

export function addDifference(differences: Difference[], path: string, old: unknown, now: unknown): void {
  if (differences.length < MOST_DIFFERENCES) differences.push({ path, old: shown(old), new: shown(now) })
}

/** Adds every difference between two values. A date equals its text form. */
export function addDifferences(differences: Difference[], path: string, old: unknown, now: unknown): void {
  if (differences.length >= MOST_DIFFERENCES || (isAbsent(old) && isAbsent(now))) return
  if (old instanceof Date || now instanceof Date) {
    if (!sameInstant(old, now)) addDifference(differences, path, old, now)
    return
  }
  const [one, other] = [comparable(old), comparable(now)]
  if (Array.isArray(one) && Array.isArray(other)) {
    if (one.length !== other.length) addDifference(differences, `${path}.length`, one.length, other.length)
    for (let index = 0; index < Math.max(one.length, other.length) && differences.length < MOST_DIFFERENCES; index++) {
      addDifferences(differences, `${path}[${index}]`, one[index], other[index])
    }
  } else if (isPlainObject(one) && isPlainObject(other)) {
    for (const key of Array.from(new Set([...Object.keys(one), ...Object.keys(other)])).toSorted()) {
      addDifferences(differences, `${path}.${key}`, memberOf(one, key), memberOf(other, key))
    }
  } else if (one !== other) addDifference(differences, path, old, now)
}

/** Adds a difference wherever a date was read back as something else, such as text. */
export function datesKept(differences: Difference[], path: string, old: unknown, now: unknown): void {
  if (differences.length >= MOST_DIFFERENCES) return
  if (old instanceof Date) {
    if (!(now instanceof Date)) addDifference(differences, `${path} <date became`, old, now)
  } else if (Array.isArray(old) && Array.isArray(now)) {
    for (const [index, item] of old.entries()) datesKept(differences, `${path}[${index}]`, item, now[index])
  } else if (isPlainObject(old) && isPlainObject(now)) {
    for (const key of Object.keys(old).toSorted()) datesKept(differences, `${path}.${key}`, old[key], memberOf(now, key))
  }
}

/** JSON writes null for a missing item of a list. */
const isAbsent = (value: unknown) => value === undefined || value === null

function sameInstant(one: unknown, other: unknown) {
  return instantOf(one) === instantOf(other)
}
const ISO_TIME = /^[+-]?\d{4,6}-\d\d-\d\dT/
/** Returns NaN, which equals nothing, if the value isn't a time. */
function instantOf(value: unknown) {
  if (value instanceof Date) return value.getTime()
  if (typeof value === 'string') return ISO_TIME.test(value) ? Date.parse(value) : Number.NaN
  return typeof value === 'number' ? value : Number.NaN
}

type Fields = Record<string, unknown>
const memberOf = (fields: Fields, key: string) => (Object.hasOwn(fields, key) ? fields[key] : undefined)

function isPlainObject(value: unknown): value is Fields {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** Converts a value so that values of different types are never equal. */
function comparable(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || Array.isArray(value) || isPlainObject(value)) return value
  if (value instanceof Map) return { '<Map>': Array.from(value) }
  if (value instanceof Set) return { '<Set>': Array.from(value) }
  const kind = Object.prototype.toString.call(value).slice('[object '.length, -1)
  return { [`<${kind}>`]: inspect(value, { depth: null, maxArrayLength: null, maxStringLength: null }) }
}

function shown(value: unknown): string | undefined {
  if (value === undefined) return undefined
  const text = textOf(value)
  return text.length > SHOWN_CHARACTERS ? `${text.slice(0, SHOWN_CHARACTERS)}…` : text
}

function textOf(value: unknown): string {
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? 'Invalid Date' : value.toISOString()
  try {
    return JSON.stringify(comparable(value)) ?? String(value)
  } catch {
    // The value refers to itself, or contains a number that JSON can't express.
    return String(value)
  }
}
