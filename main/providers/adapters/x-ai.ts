/*
 * Connects xAI: its model list, SDK clients, reasoning levels, web search and pictures. Listed
 * models become catalog entries, and searches later pick their model from the cached list without
 * a request of their own. The SDK is imported where it is first needed, not when the adapter
 * loads.
 */
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import type { ModelCache } from '../../base/workspace-config.ts'
import { effortLevelsOf } from '../clients/reasoning-effort.ts'
import { catalogEntry } from '../model-lists/catalog-entry.ts'
import type { ModelListReader } from '../model-lists/list-readers.ts'
import { fetchWithKey, readAnswer } from '../model-lists/list-requests.ts'
import { openAICompatibleURL } from '../proxy/addresses.ts'
import { ModelsSchema } from './openai-compatible.ts'
import { envVarsOf, shapes, type ProviderAdapter } from './provider-adapter.ts'

/** For both API keys and Grok accounts. */
export const xAIAdapter: ProviderAdapter = {
  // Wrapped because this constant is initialised further down. `lookupGrokModel` can be named
  // directly below, since function declarations are hoisted.
  readModels: (config) => fetchAndParseXAIModels(config),
  library: {
    package: '@ai-sdk/xai',
    envVars: envVarsOf('XAI'),
    async create(settings) {
      const xai = (await import('@ai-sdk/xai')).createXai(settings)
      return { languageModel: (id) => xai.responses(id) }
    },
  },
  dialects: {
    'xai.responses': {
      levels: effortLevelsOf('none', 'low', 'medium', 'high', 'xhigh'),
      // The SDK expects provider options under the provider's name, so `low` becomes `{ xai: {
      // reasoningEffort: 'low' } }`.
      tell: (reasoningEffort) => ({ xai: { reasoningEffort } }),
    },
  },
  search: {
    modelOf: lookupGrokModel,
    tools: async () => ({ web_search: (await import('@ai-sdk/xai')).xaiTools.webSearch({}) }),
  },
  images: {
    params: shapes(),
    supportsStreaming: false,
    namespace: 'xai',
    mostSources: 3,
    model: async ({ settings }) => (await import('@ai-sdk/xai')).createXai(settings).image('grok-imagine-image'),
  },
}

/** xAI's alias for a model that it chooses itself. */
const X_SEARCH_FALLBACK_MODEL = 'grok-latest'

/** The account's model for searches. One that doesn't think first answers in a fraction of the time. */
export function lookupGrokModel({ cacheIdentifier }: Pick<AIProviderConfig, 'cacheIdentifier'>, modelCache: ModelCache): string {
  // Sorting first makes `find` return the newest match. A non-reasoning model wins over a newer
  // one tagged as default. With an empty or missing cache, the alias is used.
  const models = newestFirst(modelCache.read(cacheIdentifier) ?? [])
  const found =
    models.find(({ canonicalId }) => canonicalId.includes('non-reasoning')) ?? models.find(({ tags }) => tags.includes('default'))
  return found?.providerId ?? X_SEARCH_FALLBACK_MODEL
}

/** Sorts by release date, with undated models last. */
export const newestFirst = (models: readonly AIGatewayModel[]): AIGatewayModel[] =>
  models.toSorted((one, other) => {
    // Dates are compared as text. The empty string sorts below any date, so in descending order
    // undated models come last. Equal dates return 0, and the stable sort keeps their order.
    // `toSorted` leaves the given array unchanged.
    const [first, second] = [one.releasedAt ?? '', other.releasedAt ?? '']
    return first === second ? 0 : first < second ? 1 : -1
  })

/**
 * This endpoint puts its list under `models`.
 */
const XAIListSchema = z.object({ models: ModelsSchema })

/** Reads the list of language models, since the general one also contains models for pictures and videos. */
const fetchAndParseXAIModels: ModelListReader = async (config) => {
  const answer = await fetchWithKey(config, openAICompatibleURL({ config, path: '/language-models' }))
  const list = readAnswer(answer, XAIListSchema, config)
  if (!list.ok) return list
  return ok(
    list.value.models.map(({ id, created }) =>
      catalogEntry(config, { author: 'x-ai', canonicalId: id, providerId: id, name: generateModelName(id), created }),
    ),
  )
}
