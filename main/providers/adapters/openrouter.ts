/*
 * Reads model lists in OpenRouter's format and creates the clients for OpenRouter and for the
 * app's own platform, whose adapters both build on `shaped`. A validated list goes to
 * `parseOpenRouterModelsList`, which maps each usable entry with `mapOpenRouterShapedModel` and
 * drops models that can't call tools. It then settles the tags between a model and its exacto
 * variant. That step comes last because it must know which variants are left in the whole list.
 */
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { addHeuristicTags } from '@tesselwick/ai-gateway/lib/model-tags.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { catalogEntry, modalityFeatures, pricingPerMillionTokens } from '../model-lists/catalog-entry.ts'
import { fetchOpenAIModels, fetchWithKey, readableEntries, readAnswer } from '../model-lists/list-requests.ts'
import type { ModelListReader } from '../model-lists/list-readers.ts'
import { effortLevelsOf } from '../clients/reasoning-effort.ts'
import { apiURL } from '../proxy/addresses.ts'
import { QUALIFIED_FLARE_IMAGE_MODEL_ID } from './openai.ts'
import { envVarsOf, LOOKS, SHAPE_OPTION, shapes, type ImageMaking, type ProviderAdapter } from './provider-adapter.ts'

const shaped: ProviderAdapter = {
  readModels: (config) => fetchModelsForOpenRouter(config),
  library: {
    package: '@openrouter/ai-sdk-provider',
    envVars: envVarsOf('OPENROUTER'),
    create: async (settings) => (await import('@openrouter/ai-sdk-provider')).createOpenRouter(settings),
  },
  async makeClients(config, workspaceServerURL, { fetch, sourceModelIdOf }) {
    const { asPlatformModel, createOpenRouterLanguageModel, createOpenRouterSDK } = await import('../clients/openrouter.ts')
    const openRouter = createOpenRouterSDK(config, workspaceServerURL, fetch)
    // The type is checked on each call, so one `chat` function serves both adapters: OpenRouter's
    // models are passed on as they are, and those of other types are wrapped by `asPlatformModel`.
    const chat = (id: string) => (config.type === 'openrouter' ? openRouter.chat(id) : asPlatformModel(openRouter.chat(id)))
    return createOpenRouterLanguageModel({ chat, config, fetch, sourceModelIdOf, workspaceServerURL })
  },
}
/**
 * Takes the model id while the module loads, but creates the SDK only when a picture is requested,
 * since the connection, its `fetch` and the server's address are known only then.
 */
const imageModel =
  (modelId: string) =>
  async ({ config, fetch, workspaceServerURL }: ImageMaking) =>
    (await import('../clients/openrouter.ts')).createOpenRouterSDK(config, workspaceServerURL, fetch).imageModel(modelId)

export const openRouterAdapter: ProviderAdapter = {
  ...shaped,
  // Any key can ask about itself, but only some may see the account's remaining credit.
  tryKey: (config) => fetchWithKey(config, apiURL({ config, path: '/key' }), { cache: false }),
  dialects: {
    openrouter: {
      levels: effortLevelsOf('none', 'minimal', 'low', 'medium', 'high', 'xhigh'),
      tell: (effort) => ({ openrouter: { reasoning: { effort } } }),
    },
  },
  search: {
    unlisted: 'openrouter/auto',
    // Empty because `client` below asks for the search in the request itself, through the `web`
    // plugin. `limits.results` becomes the plugin's `max_results`.
    tools: async () => ({}),
    async client({ config, id, limits, workspaceServerURL }) {
      const { createOpenRouterSDK } = await import('../clients/openrouter.ts')
      return createOpenRouterSDK(config, workspaceServerURL).chat(id, { plugins: [{ id: 'web', max_results: limits.results }] })
    },
  },
  images: { params: { ...shapes(), ...LOOKS }, supportsStreaming: true, model: imageModel(QUALIFIED_FLARE_IMAGE_MODEL_ID) },
}

/** The app's own platform, whose API is like OpenRouter's. */
export const platformAdapter: ProviderAdapter = {
  ...shaped,
  images: {
    params: { ...SHAPE_OPTION, ...LOOKS },
    supportsStreaming: true,
    namespace: 'openrouter',
    model: imageModel(OUR_MODELS.image.id),
  },
}

// Reads the lists of OpenRouter and of the app's own platform, which uses the same format and adds a record of its own.

/** Fields that only describe a model may change their format. They are then left out, and the model stays. */
const EntrySchema = z.object({
  id: z.string(),
  name: z.string().catch(''),
  created: z.number().nullish(),
  context_length: z.number().nullish(),
  architecture: z.object({ input_modalities: z.array(z.string()).default([]), output_modalities: z.array(z.string()).default([]) }),
  supported_parameters: z.array(z.string()).nullish(),
  pricing: z
    .object({
      prompt: z.string().optional(),
      completion: z.string().optional(),
      overrides: z.array(z.object({ min_prompt_tokens: z.number().optional(), prompt: z.string().optional() })).optional(),
    })
    .optional()
    .catch(undefined),
  reasoning: z
    .object({
      default_effort: z.string().nullish(),
      supported_efforts: z.array(z.string()).nullish(),
      default_enabled: z.boolean().nullish(),
      mandatory: z.boolean().nullish(),
    })
    .nullish()
    .catch(null),
  tesselwick: z
    .object({
      name: z.string(),
      family: z.string(),
      maker: z.string(),
      note: z.string(),
      restricted: z.object({ message: z.string(), reason: z.string() }),
      sourceModelId: z.string(),
      recommended: z.boolean(),
    })
    .partial()
    .optional(),
})
type Entry = z.infer<typeof EntrySchema>
const ListSchema = z.object({ data: readableEntries(EntrySchema) })

const fetchModelsForOpenRouter: ModelListReader = async (config) => {
  const list = readAnswer(await fetchOpenAIModels(config), ListSchema, config)
  return list.ok ? ok(parseOpenRouterModelsList(config, list.value.data)) : list
}

const EXACTO = ':exacto'

function parseOpenRouterModelsList(config: AIProviderConfig, list: readonly Entry[]): AIGatewayModel[] {
  const models = list.flatMap((entry) => {
    // Splits at the first slash and ignores a leading tilde: "~acme/model-x:free" gives the author
    // "acme" and the id "model-x:free". An id without a slash doesn't match, which leaves both
    // parts undefined, and the next line drops the entry. `providerId` later takes the unsplit
    // `entry.id`, tilde included.
    const [, author, canonicalId] = /^~?([^/]+)\/(.+)$/s.exec(entry.id) ?? []
    if (!author || !canonicalId || canonicalId.endsWith(':batch')) return []
    const model = mapOpenRouterShapedModel(config, entry, { author, canonicalId })
    // This check follows the mapping because the features are worked out there. An entry without
    // `supported_parameters` counts as having no tools and is left out.
    return model.features.includes('tools') ? [model] : []
  })
  // Collects the base ids of the exacto variants, so "model-x:exacto" adds "model-x". A variant
  // dropped above for lack of tools isn't in `models`, so its base model keeps its tags.
  const withExacto = new Set(models.flatMap(({ canonicalId: id }) => (id.endsWith(EXACTO) ? [id.slice(0, -EXACTO.length)] : [])))
  return models.map((model) => {
    if (model.canonicalId.endsWith(EXACTO)) return asExacto(model, config)
    // The base model stays in the list and only gives up these two tags, which its variant can
    // carry instead.
    return withExacto.has(model.canonicalId) ? withoutTags(model, ['recommended', 'default']) : model
  })
}

/** Prefers the variant whose hosts call tools most accurately, and lists it in place of its base model. */
function asExacto(model: AIGatewayModel, config: AIProviderConfig): AIGatewayModel {
  const canonicalId = model.canonicalId.slice(0, -EXACTO.length) as AIGatewayModel['canonicalId']
  // The tags are worked out as if the model had its base id, starting from none, so that the
  // suffix doesn't affect the result. This copy is used just for its tags: the returned model
  // keeps the id with ":exacto". The set removes repeats, so "recommended" joined with
  // "recommended" and "default" gives "recommended", "exacto", "default".
  const base = addHeuristicTags({ ...model, canonicalId, tags: [] }, config)
  return {
    ...model,
    name: model.name.replace(/\s*\(exacto\)\s*$/i, ''),
    tags: Array.from(new Set([...model.tags, 'exacto' as const, ...base.tags])),
  }
}

const withoutTags = (model: AIGatewayModel, tags: AIGatewayModel['tags']): AIGatewayModel => ({
  ...model,
  tags: model.tags.filter((tag) => !tags.includes(tag)),
})

function mapOpenRouterShapedModel(
  config: AIProviderConfig,
  entry: Entry,
  { author, canonicalId }: { author: string; canonicalId: string },
): AIGatewayModel {
  // Entries without a `tesselwick` record get an empty object, so that the fields taken from it
  // are undefined and the spreads below add nothing.
  const { architecture, reasoning, tesselwick: ours = {} } = entry
  const { family, maker, note, restricted, sourceModelId } = ours
  const pricing = entry.pricing && pricingPerMillionTokens(entry.pricing)
  // The platform's own name comes first. Otherwise the text up to the first colon is cut, so
  // "Acme: Model X" becomes "Model X", and if nothing remains the name is generated from the id.
  // Optional values are spread in only when they are present, so a context length of null or 0
  // leaves the field out. A `reasoning` record without details still gives an empty `efforts` list
  // and both flags false.
  const model = catalogEntry(config, {
    author,
    canonicalId,
    providerId: entry.id,
    // Most lists use "Maker: Model".
    name: ours.name || entry.name.replace(/^[^:]*:/, '').trim() || generateModelName(canonicalId),
    created: entry.created,
    features: modalityFeatures({
      inputModalities: architecture.input_modalities,
      outputModalities: architecture.output_modalities,
      providerParsesPdfs: true,
      toolSupport: entry.supported_parameters?.includes('tools') ?? false,
    }),
    ...(entry.context_length && { contextLength: entry.context_length }),
    ...(pricing && { pricing }),
    ...(reasoning && {
      reasoning: {
        ...(reasoning.default_effort && { defaultEffort: reasoning.default_effort }),
        efforts: reasoning.supported_efforts ?? [],
        enabledByDefault: reasoning.default_enabled ?? false,
        mandatory: reasoning.mandatory ?? false,
      },
    }),
    ...(family && { family }),
    ...(maker && { maker }),
    ...(note && { note }),
    ...(restricted && { restricted }),
    ...(sourceModelId && { sourceModelId }),
  })
  // `recommended` has three states. Undefined leaves the tags from `catalogEntry` alone, false
  // removes the tag, and true removes it and adds it at the end, so that it appears once.
  if (ours.recommended === undefined) return model
  const others = withoutTags(model, ['recommended'])
  return ours.recommended ? { ...others, tags: [...others.tags, 'recommended'] } : others
}
