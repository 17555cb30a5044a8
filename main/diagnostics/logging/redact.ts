import { homedir } from 'node:os'
import { isSecretField, SECRET_MARKER } from '@tesselwick/shared/secrets.ts'
import { normalize } from '@tesselwick/shared/serialize-error.ts'
import { valueMark } from '../../../src/shared/problem-reports/size-marks.ts'
import { eventScrubber, containsChatText } from '../exceptions/scrubber.ts'

const MAX_DEPTH = 4
/** The most that a log keeps of one text or list. */
const MAX_TEXT_LENGTH = 100_000
const MAX_ITEMS = 200

const scrubber = eventScrubber(homedir())

/** Removes the home folder, secrets and the queries of addresses from a logged text. */
export function redactText(text: string): string {
  return scrubber.text(text.length > MAX_TEXT_LENGTH ? `${text.slice(0, MAX_TEXT_LENGTH)}…` : text)
}

/**
 * Returns a copy of a logged value with every text in it redacted. Anything that can't be searched (nested too deep, or an instance of a
 * class) is replaced by a short marker. The original value is never changed.
 */
export function redactPart(value: unknown, depth = 0, isSecret = false): unknown {
  if (typeof value === 'string') return isSecret && value ? SECRET_MARKER : redactText(value)
  if (typeof value !== 'object' || value === null) return value
  try {
    if (depth >= MAX_DEPTH) return mark(value)
    if (value instanceof Error) return redactError(value, depth)
    if (Array.isArray(value)) return value.slice(0, MAX_ITEMS).map((item) => redactPart(item, depth + 1, isSecret))
    const prototype: unknown = Object.getPrototypeOf(value)
    return prototype === null || prototype === Object.prototype ? redactFields(value, depth, isSecret) : mark(value)
  } catch {
    return mark(value)
  }
}

const mark = (value: object) => scrubber.deep(normalize(value, 0))

/** A value whose key names a secret is removed completely, however deeply it is nested. */
function redactFields(value: object, depth: number, isSecret = false) {
  return Object.fromEntries(
    Object.entries(value)
      .slice(0, MAX_ITEMS)
      .map(([key, field]) => [
        key,
        containsChatText(key, field, value instanceof Error ? value.name : undefined)
          ? valueMark(field)
          : redactPart(field, depth + 1, isSecret || isSecretField(value, key)),
      ]),
  )
}

/** The copy has the same class. Properties that the prototype would compute only for a real error are copied as values. */
function redactError(error: Error, depth: number): Error {
  const copy = Object.create(Object.getPrototypeOf(error) as object) as Error
  const define = (key: string, value: unknown, enumerable: boolean) => {
    if (value !== undefined) Object.defineProperty(copy, key, { value, enumerable, writable: true, configurable: true })
  }
  for (const [key, value] of Object.entries(redactFields(error, depth))) define(key, value, true)
  define('name', error.name, false)
  define('message', redactText(error.message), false)
  define('stack', error.stack && redactText(error.stack), false)
  define('cause', redactPart(error.cause, depth + 1), false)
  if (error instanceof AggregateError) define('errors', redactPart(error.errors, depth + 1), false)
  return copy
}
