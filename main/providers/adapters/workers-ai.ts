/*
 * Lists the models of a Workers AI account and turns those fit for chats into catalog entries.
 * Listing and key checks share one search function, which takes the account from the base URL. The
 * pages are gathered first and filtered afterwards, so a failed page ends the listing with that
 * error. Chat clients come from the same factory as OpenAI's.
 */
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { workersAiAccountId, workersAiModelsSearchUrl } from '@tesselwick/ai-gateway/lib/workers-ai.ts'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { catalogEntry, modalityFeatures } from '../model-lists/catalog-entry.ts'
import { fetchWithKey, readAnswer, type ListAnswer, type ListRequest } from '../model-lists/list-requests.ts'
import type { ModelListReader } from '../model-lists/list-readers.ts'
import type { ProviderAdapter } from './provider-adapter.ts'

/** Cloudflare's models, through an API like OpenAI's. */
export const workersAiAdapter: ProviderAdapter = {
  // The arrow function delays the lookup, because the constant it calls is initialised further
  // down, after this object.
  readModels: (config) => fetchAndParseWorkersAiModels(config),
  // A check needs no list, so it asks for a single entry.
  tryKey: (config) => searchWorkersAiModels(config, { cache: false, pageSize: 1 }),
  async makeClients(config, workspaceServerURL, { fetch }) {
    const { createOpenAISDK } = await import('../clients/openai.ts')
    const openAI = createOpenAISDK(config, workspaceServerURL, fetch)
    return (id) => openAI.chat(id)
  },
}

const TEXT_GENERATION = 'Text Generation'
const PAGE_SIZE = 100
/**
 * With 100 models per page, reading stops after 1,000 models, without an error.
 */
const MAX_PAGES = 10

/**
 * A missing list of modalities or features counts as empty, so `entryOf` drops that model while
 * the rest of the page stays usable. A model without an id makes the whole page unreadable.
 */
const ModelsSchema = z.array(
  z.object({
    id: z.string(),
    input_modalities: z.array(z.string()).default([]),
    output_modalities: z.array(z.string()).default([]),
    supported_features: z.array(z.string()).default([]),
    created: z.number().nullish(),
  }),
)
/** The search returns its list either as Cloudflare's other responses do, or as OpenRouter's. */
const PageSchema = z.union([
  z.object({ data: ModelsSchema }).transform(({ data }) => data),
  z.object({ result: ModelsSchema }).transform(({ result }) => result),
])

const WORKERS_AI_REASONING = {
  efforts: ['none', 'low', 'medium', 'high'],
  enabledByDefault: true,
  mandatory: false,
} satisfies AIGatewayModel['reasoning']
/** Effort levels that certain models reject, by full id. */
const WORKERS_AI_REFUSED_EFFORTS = new Map([
  ['@cf/openai/gpt-oss-120b', ['none']],
  ['@cf/openai/gpt-oss-20b', ['none']],
])

/** Reads one page of the models that a Workers AI account can use. */
async function searchWorkersAiModels(
  config: AIProviderConfig,
  { page = 1, pageSize = PAGE_SIZE, ...request }: ListRequest & { page?: number; pageSize?: number } = {},
): ListAnswer {
  if (!config.baseURL) return fail(new TypedError.Fetch('Workers AI base URL is required'))
  const accountId = workersAiAccountId(config.baseURL)
  if (!accountId) return fail(new TypedError.Fetch('Workers AI base URL is not a valid OpenAI-compat URL'))
  return fetchWithKey(config, workersAiModelsSearchUrl(accountId, { page, per_page: pageSize, task: TEXT_GENERATION }), request)
}

const fetchAndParseWorkersAiModels: ModelListReader = async (config) => {
  const models: z.infer<typeof ModelsSchema> = []
  // A page that isn't full is the last one: 230 models take three requests, with 100, 100 and 30
  // entries. Exactly 200 also take three, the last one empty. The length is compared before
  // `entryOf` filters, or a dropped model would end the loop too early.
  for (let page = 1; page <= MAX_PAGES; page++) {
    const read = readAnswer(await searchWorkersAiModels(config, { page }), PageSchema, config)
    if (!read.ok) return read
    models.push(...read.value)
    if (read.value.length < PAGE_SIZE) break
  }
  return ok(models.flatMap((model) => entryOf(config, model) ?? []))
}

/** Chats need models that write text and call tools. */
function entryOf(config: AIProviderConfig, model: z.infer<typeof ModelsSchema>[number]): AIGatewayModel | undefined {
  const { id, created, input_modalities: inputModalities, output_modalities: outputModalities, supported_features: does } = model
  const [, author, canonicalId] = /^@cf\/([^/]+)\/(.+)$/.exec(id) ?? []
  if (!author || !canonicalId || !outputModalities.includes('text') || !does.includes('tools')) return undefined
  const refused = WORKERS_AI_REFUSED_EFFORTS.get(id) ?? []
  return catalogEntry(config, {
    author,
    canonicalId,
    providerId: id,
    name: generateModelName(canonicalId),
    created,
    features: modalityFeatures({ inputModalities, outputModalities, providerParsesPdfs: false, toolSupport: true }),
    ...(does.includes('reasoning') && {
      reasoning: { ...WORKERS_AI_REASONING, efforts: WORKERS_AI_REASONING.efforts.filter((effort) => !refused.includes(effort)) },
    }),
  })
}
