type ParameterTag = { label: string; value: string }

/** The options of a request that can be shown in a word or two. */
export function extractParameterTags(parameters: unknown): ParameterTag[] {
  if (typeof parameters !== 'object' || parameters === null || Array.isArray(parameters)) return []
  return Object.entries(parameters).flatMap(([key, value]: [string, unknown]) =>
    ['boolean', 'number', 'string'].includes(typeof value) ? { label: readable(key), value: String(value) } : [],
  )
}

/** Turns "output_format" and "outputFormat" into "Output format". */
function readable(key: string): string {
  const words = key
    .replaceAll(/(?<=[a-z\d])(?=[A-Z])|[_-]+/g, ' ')
    .trim()
    .toLowerCase()
  return words.charAt(0).toUpperCase() + words.slice(1)
}
