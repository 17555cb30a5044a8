/*
 * Reads Google's model list page by page and turns it into catalog entries. A page that fails ends
 * the read with its error, and the pages before it are dropped. Entries are built once all pages
 * are in.
 */
import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { catalogEntry } from '../catalog-entry.ts'
import { fetchGoogleModels, readAnswer } from '../list-requests.ts'
import type { ModelListReader } from '../list-readers.ts'

const GOOGLE_MODELS_MAX_PAGES = 10
/** Google leaves out whatever is empty or zero. */
const PageSchema = z.object({
  models: z.array(z.object({ name: z.string(), displayName: z.string().optional(), inputTokenLimit: z.number().optional() })).default([]),
  nextPageToken: z.string().optional(),
})

export const fetchAndParseGoogleModels: ModelListReader = async (config) => {
  const models: z.infer<typeof PageSchema>['models'] = []
  let pageToken: string | undefined
  for (let page = 0; page < GOOGLE_MODELS_MAX_PAGES; page++) {
    const read = readAnswer(await fetchGoogleModels(config, { pageToken }), PageSchema, config)
    if (!read.ok) return read
    models.push(...read.value.models)
    const { nextPageToken } = read.value
    // The page's models are already added here, so one that repeats its token still counts. At the
    // page limit the loop ends without an error and keeps what it has.
    if (!nextPageToken || nextPageToken === pageToken) break
    pageToken = nextPageToken
  }
  return ok(
    models.map(({ name, displayName, inputTokenLimit }) => {
      // `models/gemini-4` becomes `gemini-4`, while the provider id keeps the full name.
      const canonicalId = name.replace(/^models\//, '')
      return catalogEntry(config, {
        author: 'google',
        canonicalId,
        providerId: name,
        name: displayName ?? generateModelName(canonicalId),
        ...(inputTokenLimit && { contextLength: inputTokenLimit }),
      })
    }),
  )
}
