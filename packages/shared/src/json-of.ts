/** Parses a text as JSON; returns nothing if it isn't valid. Callers check the result against a schema, and `undefined` fits none. */
export function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
