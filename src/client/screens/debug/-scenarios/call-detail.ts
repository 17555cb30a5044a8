/** The fields that describe a call, the most readable first. */
const TELLING = ['explanation', 'command', 'query', 'url', 'filePath', 'prompt', 'name', 'title', 'target']

/** Describes a call by its input, starting with the name of the field that the description comes from. */
export function callDetail(input: unknown): string | undefined {
  if (typeof input !== 'object' || input === null) return undefined
  const given = TELLING.flatMap((field) => {
    const words = (input as Record<string, unknown>)[field]
    return typeof words === 'string' ? [{ field, words }] : []
  })
  const said = given.find(({ words }) => words.trim()) ?? given.at(0)
  return said && `${said.field}: ${said.words}`
}

/** Splits such a description into its field and text. Other descriptions have no field. */
export function splitDetail(detail: string): { field?: string; words: string } {
  const field = TELLING.find((name) => detail.startsWith(`${name}: `))
  return field ? { field, words: detail.slice(field.length + 2) } : { words: detail }
}
