type ParameterTag = { label: string; value: string }

/** The options of a request that can be told in a word each. */
export function extractParameterTags(parameters: unknown): ParameterTag[] {
  if (typeof parameters !== 'object' || parameters === null || Array.isArray(parameters)) return []
  return Object.entries(parameters).flatMap(([key, value]: [string, unknown]) =>
    ['boolean', 'number', 'string'].includes(typeof value) ? { label: readable(key), value: String(value) } : [],
  )
}

/** "output_format" and "outputFormat" as "Output format". */
function readable(key: string): string {
  const words = key
    .replaceAll(/(?<=[a-z\d])(?=[A-Z])|[_-]+/g, ' ')
    .trim()
    .toLowerCase()
  return words.charAt(0).toUpperCase() + words.slice(1)
}
