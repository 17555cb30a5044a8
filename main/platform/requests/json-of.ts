import { readText } from '../../providers/proxy/read-text.ts'

const MAX_ANSWER_BYTES = 1024 * 1024

/** Nothing for a text that is no JSON. */
export function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // Whoever reads it has a schema, which nothing does not fit.
    return undefined
  }
}

/**
 * What an answer says; nothing for one that is no JSON. The parser's own error would quote it, and with it a token. Throws for an answer
 * without end.
 */
export const readJson = async (answer: Response): Promise<unknown> => jsonOf(await readText(answer, MAX_ANSWER_BYTES))
