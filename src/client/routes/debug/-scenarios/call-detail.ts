/** The fields that say what a call does, the plainest first. */
const TELLING = ['explanation', 'command', 'query', 'url', 'filePath', 'prompt', 'name', 'title', 'target']

/** What a call's input says that it does, led by the name of the field that says it. */
export function callDetail(input: unknown): string | undefined {
  if (typeof input !== 'object' || input === null) return undefined
  const given = TELLING.flatMap((field) => {
    const words = (input as Record<string, unknown>)[field]
    return typeof words === 'string' ? [{ field, words }] : []
  })
  const said = given.find(({ words }) => words.trim()) ?? given.at(0)
  return said && `${said.field}: ${said.words}`
}

/** Takes such a detail apart again. Other details name no field. */
export function splitDetail(detail: string): { field?: string; words: string } {
  const field = TELLING.find((name) => detail.startsWith(`${name}: `))
  return field ? { field, words: detail.slice(field.length + 2) } : { words: detail }
}
