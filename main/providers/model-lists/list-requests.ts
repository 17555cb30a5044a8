import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import { publicAddress, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { isLocalServer } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { apiURL, openAICompatibleURL } from '../proxy/addresses.ts'
import { fetchJson } from '../proxy/fetch-json.ts'
import { setProviderAuthHeaders } from '../proxy/headers.ts'

// The requests for model lists. Checks of keys use them too, without the cache.

export type ListRequest = {
  /** Whether an answer from the last few minutes may be used. */
  cache?: boolean
}
export type ListAnswer = Promise<Result<unknown, InstanceType<typeof TypedError.Fetch>>>

/** Reads JSON from the connection's provider, using the connection's key. */
export async function fetchWithKey(config: AIProviderConfig, url: string, { cache = true }: ListRequest = {}): ListAnswer {
  const headers = new Headers({ accept: 'application/json', 'content-type': 'application/json' })
  try {
    setProviderAuthHeaders(headers, config)
  } catch (cause) {
    return fail(new TypedError.Fetch(`Failed to fetch from ${publicAddress(url)}`, { cause }))
  }
  return fetchJson({ cache, headers, url })
}

export const fetchAnthropicModels = (config: AIProviderConfig, request?: ListRequest) =>
  fetchWithKey(config, apiURL({ config, path: '/models?limit=1000' }), request)

export const fetchOpenAIModels = (config: AIProviderConfig, request?: ListRequest) =>
  fetchWithKey(config, apiURL({ config, path: '/models' }), request)

const GOOGLE_MODELS_PAGE_SIZE = 1000

export function fetchGoogleModels(config: AIProviderConfig, { pageToken, ...request }: ListRequest & { pageToken?: string } = {}) {
  const query = new URLSearchParams({ pageSize: String(GOOGLE_MODELS_PAGE_SIZE), ...(pageToken && { pageToken }) })
  return fetchWithKey(config, apiURL({ config, path: `/models?${query.toString()}` }), request)
}

/** On local servers, models come and go, so their lists are never cached. */
export const fetchOpenAICompatibleModels = (config: AIProviderConfig, { cache = !isLocalServer(config.type) }: ListRequest = {}) =>
  fetchWithKey(config, openAICompatibleURL({ config, path: '/models' }), { cache })

/** The entries that can be read. One in a new or broken format must not cost people the provider's other models. */
export const readableEntries = <Entry>(schema: z.ZodType<Entry>): z.ZodType<Entry[]> =>
  z.array(z.unknown()).transform((entries, context) => {
    const read = entries.map((entry) => schema.safeParse(entry))
    const readable = read.flatMap(({ data, success }) => (success ? [data] : []))
    if (entries.length && !readable.length) context.addIssue({ code: 'custom', message: `No entry can be read: ${read[0].error?.message}` })
    return readable
  })

/** Parses a list's answer, or explains why it can't be read. */
export function readAnswer<Value>(
  answer: Awaited<ListAnswer>,
  schema: z.ZodType<Value>,
  { type }: AIProviderConfig,
  message = `Failed to validate models from ${type}`,
): Result<Value, TypedError> {
  if (!answer.ok) return answer
  const read = schema.safeParse(answer.value)
  return read.success ? ok(read.data) : fail(new TypedError.Parse(message, { cause: read.error }))
}
