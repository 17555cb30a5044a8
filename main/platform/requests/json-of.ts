/** Nothing for a text that is no JSON. */
export function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // Whoever reads it has a schema, which nothing does not fit.
    return undefined
  }
}
