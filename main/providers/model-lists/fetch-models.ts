import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { CaptureException } from '@tesselwick/shared/logger.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { demoteSupersededModels, markReplacedModels } from '@tesselwick/ai-gateway/lib/release-order.ts'
import type { ModelCache } from '../../base/workspace-config.ts'
import { isExpectedNetworkError } from '../../base/expected-network-error.ts'
import { modelListReader } from './list-readers.ts'

export type ListContext = { captureException: CaptureException; modelCache: ModelCache }

/** The models that a connection offers, from its provider or, if that can't be reached, from the cache. */
export async function fetchModelsForProvider(
  config: AIProviderConfig,
  { captureException, modelCache }: ListContext,
): Promise<Result<AIGatewayModel[], TypedError>> {
  const listed = await readList(config, captureException)
  if (listed.ok) {
    if (listed.value.length) modelCache.write(config.cacheIdentifier, listed.value)
    reported.delete(config.id)
    return listed
  }
  if (!isExpectedNetworkError(listed.error)) captureOnce(config, listed.error, captureException)
  const cached = shouldUseCachedModels(listed.error) ? modelCache.read(config.cacheIdentifier) : undefined
  return cached ? ok(cached) : listed
}

async function readList(config: AIProviderConfig, captureException: CaptureException): Promise<Result<AIGatewayModel[], TypedError>> {
  try {
    const listed = await modelListReader(config)(config)
    return listed.ok ? ok(shapeModels(listed.value, { captureException, config })) : listed
  } catch (cause) {
    return fail(new TypedError.Unknown('Failed to fetch models for provider', { cause }))
  }
}

/** The last reported failure of each connection. Lists are read with every message, but a rejected key should be reported only once. */
const reported = new Map<string, string>()

function captureOnce(config: AIProviderConfig, error: TypedError, captureException: CaptureException) {
  if (reported.get(config.id) === error.message) return
  reported.set(config.id, error.message)
  captureException(error, { providerId: config.type })
}

const isTransientHttpStatus = (status: number) => status === 408 || status === 425 || status === 429 || status >= 500
const TRANSIENT_FETCH_ERROR_PATTERN =
  /\b(?:ECONN\w+|ENOTFOUND|EAI_\w+|EHOST\w+|ENET\w+|ETIMEDOUT|EPIPE|UND_ERR_\w+)\b|fetch failed|timed? ?out|other side closed|socket hang up|terminated/i

/** Whether a failure is temporary, so that the last known models are still the best answer. */
export function shouldUseCachedModels(error: unknown): boolean {
  for (let at = error; at instanceof Error; at = at.cause) {
    if (at instanceof TypeError) return true
    if (at instanceof TypedError.Fetch && at.status !== undefined && isTransientHttpStatus(at.status)) return true
    if (at.name === 'AbortError' || at.name === 'TimeoutError' || TRANSIENT_FETCH_ERROR_PATTERN.test(at.message)) return true
  }
  return false
}

/** Turns a connection's raw entries into the list from which people choose. */
function shapeModels(
  models: readonly AIGatewayModel[],
  given: { captureException: CaptureException; config: AIProviderConfig },
): AIGatewayModel[] {
  return markReplacedModels(demoteSupersededModels(demoteVariantsOfListedModels(representableModels(models, given))))
}

/** Keeps only entries whose address leads back to them, since no other could be chosen. Ids may contain slashes. */
function representableModels(
  models: readonly AIGatewayModel[],
  { captureException, config }: { captureException: CaptureException; config: AIProviderConfig },
): AIGatewayModel[] {
  const addresses = new Set<string>()
  const left: string[] = []
  const kept = models.filter(({ author, canonicalId, providerId, uri }) => {
    const named = readModelURI(uri)
    const isReadable = named?.author === author && named.canonicalId === canonicalId
    if (!isReadable) left.push(providerId)
    const isFirst = !addresses.has(uri)
    addresses.add(uri)
    return isReadable && isFirst
  })
  if (left.length) {
    captureException(new Error('A provider lists models that no model address can name'), {
      providerId: config.type,
      data: { count: left.length, first: left[0] },
    })
  }
  return kept
}

/** Doesn't recommend the more expensive, faster and slower variants of a listed model. People can still look for them. */
function demoteVariantsOfListedModels(models: readonly AIGatewayModel[]): AIGatewayModel[] {
  const ids = new Set<string>(models.map(({ canonicalId }) => canonicalId))
  return models.map((model) => {
    const base = model.canonicalId.replace(/[-:](?:batch|fast|highspeed|pro|ultrafast)$/i, '')
    if (base === model.canonicalId || !ids.has(base)) return model
    return { ...model, tags: model.tags.filter((tag) => tag !== 'recommended') }
  })
}
