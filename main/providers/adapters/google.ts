/*
 * Connects Google's Gemini API: it reads the model list page by page, tries a key with an uncached
 * list request, and supplies the clients, thinking options, search tool and image model. The pages
 * are gathered into one array and turned into catalog entries only at the end, so a failed page
 * gives an error rather than a partial list. The model library is imported inside the functions,
 * so loading the adapter doesn't load it.
 */
import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { catalogEntry } from '../model-lists/catalog-entry.ts'
import { fetchGoogleModels, readableEntries, readAnswer } from '../model-lists/list-requests.ts'
import type { ModelListReader } from '../model-lists/list-readers.ts'
import { effortLevelsOf } from '../clients/reasoning-effort.ts'
import { envVarsOf, shapes, type ProviderAdapter } from './provider-adapter.ts'

const GEMINI_IMAGE_MODEL_ID = 'gemini-3.1-flash-image-preview'

export const googleAdapter: ProviderAdapter = {
  // The arrow function delays the lookup of a `const` that is initialized further down. Naming it
  // here directly would throw while the module loads.
  readModels: (config) => fetchAndParseGoogleModels(config),
  tryKey: (config) => fetchGoogleModels(config, { cache: false }),
  library: {
    package: '@ai-sdk/google',
    envVars: envVarsOf('GOOGLE_GENERATIVE_AI'),
    create: async (settings) => (await import('@ai-sdk/google')).createGoogle(settings),
  },
  dialects: {
    'google.generative-ai': {
      levels: effortLevelsOf('minimal', 'low', 'medium', 'high'),
      tell: (thinkingLevel) => ({ google: { thinkingConfig: { includeThoughts: true, thinkingLevel } } }),
    },
  },
  search: {
    unlisted: 'gemini-flash-latest',
    tools: async () => ({ google_search: (await import('@ai-sdk/google')).google.tools.googleSearch({}) }),
  },
  images: {
    params: shapes('4:5', '5:4', '21:9'),
    supportsStreaming: false,
    model: async ({ settings }) => (await import('@ai-sdk/google')).createGoogle(settings).image(GEMINI_IMAGE_MODEL_ID),
  },
}

const GOOGLE_MODELS_MAX_PAGES = 10
/** Google omits fields that are empty or zero. */
const PageSchema = z.object({
  models: readableEntries(
    z.object({ name: z.string(), displayName: z.string().optional(), inputTokenLimit: z.number().optional() }),
  ).default([]),
  nextPageToken: z.string().optional(),
})

const fetchAndParseGoogleModels: ModelListReader = async (config) => {
  const models: z.infer<typeof PageSchema>['models'] = []
  let pageToken: string | undefined
  for (let page = 0; page < GOOGLE_MODELS_MAX_PAGES; page++) {
    const read = readAnswer(await fetchGoogleModels(config, { pageToken }), PageSchema, config)
    if (!read.ok) return read
    models.push(...read.value.models)
    const { nextPageToken } = read.value
    // Ends at a missing or empty token, and also at one equal to the token just sent, which would
    // request the same page again. After ten pages the loop ends too, and the models read so far
    // are returned without an error.
    if (!nextPageToken || nextPageToken === pageToken) break
    pageToken = nextPageToken
  }
  return ok(
    models.map(({ name, displayName, inputTokenLimit }) => {
      // "models/gemini-x" gives the canonical id "gemini-x", while `providerId` keeps the full
      // name.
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
