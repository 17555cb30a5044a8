import { isRecord } from './is-record.ts'

/** Parses a text as JSON; returns nothing if it isn't valid. Callers check the result against a schema, and `undefined` fits none. */
export function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** The same for a text that must be an object with named fields. */
export function recordOf(text: string): Record<string, unknown> | undefined {
  const value = jsonOf(text)
  return isRecord(value) ? value : undefined
}
