/*
 * Connects the app to Anthropic's API: listing models, trying a key, creating the client, passing
 * on the reasoning effort and offering web search. A model list is fetched, checked against a
 * schema and reduced to one build for each canonical id before it becomes catalog entries.
 */
import { canonicalizeAnthropicModelId, generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { logger } from '../../base/logger.ts'
import { catalogEntry } from '../model-lists/catalog-entry.ts'
import { fetchAnthropicModels, readableEntries, readAnswer } from '../model-lists/list-requests.ts'
import type { ModelListReader } from '../model-lists/list-readers.ts'
import { effortLevelsOf } from '../clients/reasoning-effort.ts'
import { envVarsOf, type ProviderAdapter, type ProviderInfo } from './provider-adapter.ts'

/** Other makers' models can be used through this library too. */
export const messagesLibrary: ProviderInfo = {
  package: '@ai-sdk/anthropic',
  envVars: envVarsOf('ANTHROPIC'),
  create: async (settings) => (await import('../clients/messages.ts')).createMessagesSDK(settings),
}

export const anthropicAdapter: ProviderAdapter = {
  // Wrapped in a function because the reader is a constant defined further down, and naming it
  // directly here would throw while the module loads.
  readModels: (config) => fetchAndParseAnthropicModels(config),
  // Skips the cache, since an earlier answer would say nothing about the key now being tried.
  tryKey: (config) => fetchAnthropicModels(config, { cache: false }),
  library: messagesLibrary,
  dialects: {
    'anthropic.messages': {
      levels: effortLevelsOf('low', 'medium', 'high', 'xhigh', 'max'),
      tell: (effort) => ({ anthropic: { effort } }),
    },
  },
  search: {
    unlisted: 'claude-haiku-4-5',
    async tools({ searches }) {
      const { anthropic } = await import('@ai-sdk/anthropic')
      return { web_search: anthropic.tools.webSearch_20250305({ maxUses: searches }) }
    },
  },
}

/** Other servers with Anthropic's API list only the ids of their models. */
const ListSchema = z.object({
  data: readableEntries(z.object({ id: z.string(), created_at: z.string().nullish(), display_name: z.string().nullish() })),
  has_more: z.boolean().nullish(),
})

/** If a model has several dated builds, lists only the latest. */
const fetchAndParseAnthropicModels: ModelListReader = async (config) => {
  const list = readAnswer(await fetchAnthropicModels(config), ListSchema, config)
  if (!list.ok) return list
  // Further pages aren't read, but the models on this one are still listed.
  if (list.value.has_more) {
    logger.warn('Anthropic models response indicates pagination (has_more: true), but pagination is not supported')
  }
  // A map keeps a key's first place when its value is replaced, so a later build takes over the
  // place of the earlier one.
  const latest = new Map<string, (typeof list.value.data)[number]>()
  for (const model of list.value.data) {
    const canonicalId = canonicalizeAnthropicModelId(model.id)
    const other = latest.get(canonicalId)
    // Of builds created in January and March, March wins in either order. An unreadable date
    // parses to NaN, which makes the comparison false, so the build already held stays, as it does
    // when the dates are equal.
    if (!other || Date.parse(model.created_at ?? '') > Date.parse(other.created_at ?? '')) latest.set(canonicalId, model)
  }
  return ok(
    Array.from(latest, ([canonicalId, { id, created_at, display_name }]) =>
      catalogEntry(config, {
        author: 'anthropic',
        canonicalId,
        providerId: id,
        name: display_name || generateModelName(canonicalId),
        created: created_at,
      }),
    ),
  )
}
