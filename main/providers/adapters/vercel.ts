/*
 * Connects Vercel AI Gateway and lists its models through the library's own `getAvailableModels`,
 * while the app's own code sends the request. `availableModels` keeps each list it has read in
 * memory, and `fetchModelsForVercel` turns it into catalog entries anew on each call. Failures
 * aren't kept, so the next call asks again.
 */
import { createHash } from 'node:crypto'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { getModelFeatures } from '@tesselwick/ai-gateway/lib/model-features.ts'
import { AI_GATEWAY_API_KEY_NOT_NEEDED, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { apiURL } from '../proxy/addresses.ts'
import { setProviderAuthHeaders } from '../proxy/headers.ts'
import { readText } from '../../base/files/read-text.ts'
import { sendToProvider } from '../proxy/send-to-provider.ts'
import { catalogEntry } from '../model-lists/catalog-entry.ts'
import type { ModelListReader } from '../model-lists/list-readers.ts'
import { QUALIFIED_FLARE_IMAGE_MODEL_ID } from './openai.ts'
import { envVarsOf, LOOKS, SHAPE_IN_WORDS, type ProviderAdapter } from './provider-adapter.ts'

export const vercelAdapter: ProviderAdapter = {
  readModels: (config) => fetchModelsForVercel(config),
  library: {
    package: '@ai-sdk/gateway',
    envVars: envVarsOf('AI_GATEWAY'),
    async create(settings) {
      const [{ createGateway }, { withMissedEnd }] = await Promise.all([import('ai'), import('../clients/missed-end.ts')])
      return createGateway({ ...settings, fetch: withMissedEnd(settings.fetch) })
    },
  },
  search: {
    unlisted: 'google/gemini-3-flash',
    tools: async ({ results }) => ({ perplexity_search: (await import('ai')).gateway.tools.perplexitySearch({ maxResults: results }) }),
  },
  images: {
    params: LOOKS,
    shapeGuidance: SHAPE_IN_WORDS,
    supportsStreaming: false,
    namespace: 'openai',
    model: async ({ settings }) => (await import('ai')).createGateway(settings).imageModel(QUALIFIED_FLARE_IMAGE_MODEL_ID),
  },
}

const TIME_LIMIT_MS = 15_000
const MAX_ANSWER_BYTES = 50 * 1024 * 1024

type GatewayModel = { id: string; name: string; modelType?: string | null }

/** The unprocessed lists read by this process. Entries are created for each connection, since they contain its id. */
const listed = new Map<string, GatewayModel[]>()

const fetchModelsForVercel: ModelListReader = async (config) => {
  const list = await availableModels(config)
  if (!list.ok) return list
  const entries: AIGatewayModel[] = []
  for (const { id, name, modelType } of list.value) {
    // Entries without a type pass, and those of another type, such as "embedding", are skipped
    // before their ids are checked. For the rest, one malformed id fails the whole list.
    if (modelType && modelType !== 'language') continue
    const [author, canonicalId] = id.split('/')
    if (!author || !canonicalId) return fail(new TypedError.Parse(`Invalid model ID for vercel: ${id}`))
    const known = getModelFeatures(canonicalId)
    // The type "language" adds tools and text input and output to the features known from the id,
    // and the set removes repeats. Without a type, only the known features count.
    const features = modelType ? Array.from(new Set([...known, 'tools', 'inputText', 'outputText'] as const)) : known
    entries.push(catalogEntry(config, { author, canonicalId, providerId: id, name, features }))
  }
  return ok(entries)
}

async function availableModels(config: AIProviderConfig): Promise<Result<GatewayModel[], TypedError>> {
  const baseURL = apiURL({ config, path: '' })
  // The zero character keeps the two parts apart: without it, "ab" with "c" and "a" with "bc"
  // would give the same hash. Another key at the same address gets its own list, and the map holds
  // no readable key.
  const key = createHash('sha256').update(`${baseURL}\0${config.apiKey}`).digest('base64')
  const kept = listed.get(key)
  if (kept) return ok(kept)
  const { createGateway } = await import('ai')
  const signal = AbortSignal.timeout(TIME_LIMIT_MS)
  const gateway = createGateway({
    // If the real key were invalid in a header, the library would quote it in its error.
    apiKey: AI_GATEWAY_API_KEY_NOT_NEEDED,
    baseURL,
    async fetch(url, init) {
      const request = new Request(url, init)
      const headers = new Headers(request.headers)
      // Runs after the library has built its request, so the connection's own credentials are set
      // here and the library only ever holds the placeholder.
      setProviderAuthHeaders(headers, config)
      const response = await sendToProvider({ url: request.url, headers, method: request.method, signal })
      // The body is read here under the limit of 50 MiB, or 52,428,800 bytes. Passing `response`
      // as the second argument carries its status and headers over, which the library needs to
      // recognize a refusal.
      return new Response(await readText(response, MAX_ANSWER_BYTES), response)
    },
  })
  try {
    const { models } = await gateway.getAvailableModels()
    listed.set(key, models)
    return ok(models)
  } catch (cause) {
    // `signal` is created outside the `try` so that this line can tell a timeout from other
    // failures.
    const how = signal.aborted ? 'timed out' : 'failed'
    return fail(new TypedError.Fetch(`Fetching models from Vercel AI Gateway ${how}`, { cause, status: statusOf(cause) }))
  }
}

/** For a request without any response, the library reports status 500. */
function statusOf(error: unknown): number | undefined {
  // Follows the chain of causes to the first error that has both a numeric status and response
  // headers. If the outer error has status 500 without headers and its cause has 401 with headers,
  // the result is 401. If none has both, the status stays undefined.
  for (let at = error; at instanceof Error; at = at.cause) {
    if ('statusCode' in at && typeof at.statusCode === 'number' && 'responseHeaders' in at && at.responseHeaders) return at.statusCode
  }
  return undefined
}
