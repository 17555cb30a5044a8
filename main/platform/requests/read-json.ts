import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { readText } from '../../base/files/read-text.ts'

const MAX_ANSWER_BYTES = 1024 * 1024

/**
 * Parses a response. Undefined if it isn't JSON: the parser's own error would quote it, and with it perhaps a token. Throws if the response
 * never ends.
 */
export const readJson = async (answer: Response): Promise<unknown> => jsonOf(await readText(answer, MAX_ANSWER_BYTES))
