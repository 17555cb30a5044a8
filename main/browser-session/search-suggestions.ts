import type { Logger } from '@tesselwick/shared/logger.ts'
import { z } from 'zod'
import { LONGEST_SUGGESTION, maySuggestFor, searchSuggestionsUrl } from '../../src/shared/browser/web-search.ts'
import { procedure } from '../base/procedures.ts'
import { bodyChunksOf } from '../files/sites/ask-site.ts'

const TIME_LIMIT_MS = 1000
const MOST_BYTES = 64 * 1024
const MOST_SUGGESTIONS = 20

/** The query, followed by popular searches that begin with it. */
const AnswerSchema = z.tuple([z.string(), z.array(z.unknown())]).rest(z.unknown())

type Services = { addressOf?: (words: string) => string; logger: Logger }

/**
 * Popular searches for the words being typed. The request carries nothing else of the person's. Returns none if no answer comes in time.
 */
export const createSearchSuggestions = ({ addressOf = searchSuggestionsUrl, logger }: Services) =>
  procedure.input(z.object({ words: z.string().refine(maySuggestFor) })).handler(async ({ input, signal }): Promise<string[]> => {
    const limit = AbortSignal.timeout(TIME_LIMIT_MS)
    try {
      const answer = await fetch(addressOf(input.words.trim()), {
        credentials: 'omit',
        headers: { accept: 'application/json' },
        signal: signal ? AbortSignal.any([signal, limit]) : limit,
      })
      if (!answer.ok) throw Object.assign(new Error(), { code: answer.status })
      const [, texts] = AnswerSchema.parse(JSON.parse(await textOf(answer)))
      return texts.flatMap(plainText).slice(0, MOST_SUGGESTIONS)
    } catch (error) {
      // The error's message may contain the address, and with it the query.
      if (!signal?.aborted) logger.info('No search suggestions', codeOf(error))
      return []
    }
  })

async function textOf(answer: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of bodyChunksOf(answer)) {
    size += chunk.length
    if (size > MOST_BYTES) throw new RangeError()
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}

/** Turns a suggestion into one line, without characters that could reverse the text or be invisible. */
function plainText(text: unknown): string[] {
  if (typeof text !== 'string' || text.length > LONGEST_SUGGESTION) return []
  const plain = text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\s]+/gu, ' ').trim()
  return plain ? [plain] : []
}

function codeOf(error: unknown): string {
  if (!(error instanceof Error)) return 'unknown'
  const { cause = error } = error
  const { code = error.name } = cause as { code?: number | string }
  return `${code}`
}
