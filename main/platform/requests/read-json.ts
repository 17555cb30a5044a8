import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { readText } from '../../base/files/read-text.ts'

const MAX_ANSWER_BYTES = 1024 * 1024

/**
 * What an answer says; nothing for one that is no JSON. The parser's own error would quote it, and with it a token. Throws for an answer
 * without end.
 */
export const readJson = async (answer: Response): Promise<unknown> => jsonOf(await readText(answer, MAX_ANSWER_BYTES))
