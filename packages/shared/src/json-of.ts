/** What a text says as JSON; nothing where it is none. Whoever reads on has a schema, which nothing does not fit. */
export function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
