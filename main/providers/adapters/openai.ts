/*
 * Serves two kinds of connection, one to OpenAI's API and one to a ChatGPT account. Both adapters
 * take their library, clients and search from `responses`, and each adds its own list reader,
 * because the two answers have different shapes. The readers validate the answer first and return
 * a failure unchanged, then map the models to catalog entries with OpenAI as the author.
 */
import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { catalogEntry } from '../model-lists/catalog-entry.ts'
import { fetchOpenAIModels, readableEntries, readAnswer } from '../model-lists/list-requests.ts'
import type { ModelListReader } from '../model-lists/list-readers.ts'
import { effortLevelsOf, type Dialect } from '../clients/reasoning-effort.ts'
import { envVarsOf, LOOKS, SHAPE_IN_WORDS, type ProviderAdapter } from './provider-adapter.ts'

const FLARE_IMAGE_MODEL_ID = 'gpt-image-2.6-flare'
/** The same model's id at gateways that serve many makers. */
export const QUALIFIED_FLARE_IMAGE_MODEL_ID = `openai/${FLARE_IMAGE_MODEL_ID}`

/**
 * The chat and the responses clients go by different names but take their options under the same
 * `openai` key, so one dialect is registered for both.
 */
const dialect: Dialect = {
  levels: effortLevelsOf('none', 'minimal', 'low', 'medium', 'high', 'xhigh'),
  tell: (reasoningEffort) => ({ openai: { reasoningEffort } }),
}

const responses: ProviderAdapter = {
  library: {
    package: '@ai-sdk/openai',
    envVars: envVarsOf('OPENAI'),
    create: async (settings) => (await import('@ai-sdk/openai')).createOpenAI(settings),
  },
  // The SDK is created once for the connection, and the returned function reuses it for each model
  // id. Models made here go through the Responses API.
  async makeClients(config, workspaceServerURL, { fetch }) {
    const { createOpenAISDK } = await import('../clients/openai.ts')
    const openAI = createOpenAISDK(config, workspaceServerURL, fetch)
    return (id) => openAI.responses(id)
  },
  search: {
    unlisted: 'gpt-5.4-mini',
    tools: async () => ({ web_search: (await import('@ai-sdk/openai')).openai.tools.webSearch({}) }),
  },
}

export const openAIAdapter: ProviderAdapter = {
  ...responses,
  readModels: (config) => fetchAndParseOpenAIModels(config),
  tryKey: (config) => fetchOpenAIModels(config, { cache: false }),
  dialects: { 'openai.chat': dialect, 'openai.responses': dialect },
  images: {
    params: LOOKS,
    shapeGuidance: SHAPE_IN_WORDS,
    supportsStreaming: false,
    model: async ({ settings }) => (await import('@ai-sdk/openai')).createOpenAI(settings).image(FLARE_IMAGE_MODEL_ID),
  },
}

/**
 * Built from `responses` and not from `openAIAdapter`, so it has no `tryKey`, dialects or images.
 * Something added to `responses` reaches both adapters.
 */
export const chatGPTAccountAdapter: ProviderAdapter = { ...responses, readModels: (config) => fetchAndParseChatGPTAccountModels(config) }

const author = 'openai'
/** Gateways that imitate OpenAI omit a model's date. */
const ListSchema = z.object({ data: readableEntries(z.object({ id: z.string(), created: z.number().nullish().catch(null) })) })

/**
 * A date that is missing or of the wrong type doesn't reject a model, since the schema turns a
 * wrong type into null and lets a missing one pass.
 */
const fetchAndParseOpenAIModels: ModelListReader = async (config) => {
  const list = readAnswer(await fetchOpenAIModels(config), ListSchema, config)
  if (!list.ok) return list
  return ok(
    list.value.data.map(({ id, created }) =>
      catalogEntry(config, { author, canonicalId: id, providerId: id, name: generateModelName(id), created }),
    ),
  )
}

const PlanListSchema = z.object({
  models: readableEntries(
    z.object({
      slug: z.string(),
      display_name: z.string().nullish(),
      context_window: z.number().nullish(),
      visibility: z.string().nullish(),
      supported_reasoning_levels: z.array(z.object({ effort: z.string() })).nullish(),
      default_reasoning_level: z.string().nullish(),
    }),
  ),
})

/** The models of a ChatGPT plan depend on the account and change with it, so they are never cached. */
const fetchAndParseChatGPTAccountModels: ModelListReader = async (config) => {
  const answer = await fetchOpenAIModels(config, { cache: false })
  const list = readAnswer(answer, PlanListSchema, config, "Failed to validate the ChatGPT account's models")
  if (!list.ok) return list
  // A model without a visibility counts as shown. Of three models with null, "list" and "hide",
  // the first two remain.
  const shown = list.value.models.filter(({ visibility }) => !visibility || visibility === 'list')
  return ok(
    shown.map((model) => {
      // Missing levels become an empty array, whose length of 0 adds no `reasoning` field at all.
      // Levels "low" and "high" give `efforts: ['low', 'high']`, and a null default becomes
      // undefined. The two flags are fixed here and not read from the answer.
      const efforts = model.supported_reasoning_levels?.map(({ effort }) => effort) ?? []
      return catalogEntry(config, {
        author,
        canonicalId: model.slug,
        providerId: model.slug,
        name: model.display_name ? spaceBeforeFamily(model.display_name) : generateModelName(model.slug),
        ...(model.context_window && { contextLength: model.context_window }),
        ...(efforts.length && {
          reasoning: { defaultEffort: model.default_reasoning_level ?? undefined, efforts, enabledByDefault: true, mandatory: true },
        }),
      })
    }),
  )
}

/** Turns "GPT-5.4-Codex" into "GPT-5.4 Codex". */
const spaceBeforeFamily = (name: string) => name.replace(/(\d)-(?=[a-z]{3})/i, '$1 ')
