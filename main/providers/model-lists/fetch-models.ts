import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { CaptureException } from '@tesselwick/shared/logger.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { ModelCache } from '../../base/workspace-config.ts'
import { isExpectedNetworkError } from '../../base/expected-network-error.ts'
import { modelListReader } from './list-readers.ts'
import { shapeModels } from './shape-models.ts'

export type ListContext = { captureException: CaptureException; modelCache: ModelCache }

/** The models a connection offers: from its provider, or from the cache while that is out of reach. */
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

/** What was reported of each connection last. Lists are read at every send: one refused key is one report. */
const reported = new Map<string, string>()

function captureOnce(config: AIProviderConfig, error: TypedError, captureException: CaptureException) {
  if (reported.get(config.id) === error.message) return
  reported.set(config.id, error.message)
  captureException(error, { providerId: config.type })
}

const isTransientHttpStatus = (status: number) => status === 408 || status === 425 || status === 429 || status >= 500
const TRANSIENT_FETCH_ERROR_PATTERN =
  /\b(?:ECONN\w+|ENOTFOUND|EAI_\w+|EHOST\w+|ENET\w+|ETIMEDOUT|EPIPE|UND_ERR_\w+)\b|fetch failed|timed? ?out|other side closed|socket hang up|terminated/i

/** Whether a failure passes by itself, so that the models listed last are still the best answer. */
export function shouldUseCachedModels(error: unknown): boolean {
  for (let at = error; at instanceof Error; at = at.cause) {
    if (at instanceof TypeError) return true
    if (at instanceof TypedError.Fetch && at.status !== undefined && isTransientHttpStatus(at.status)) return true
    if (at.name === 'AbortError' || at.name === 'TimeoutError' || TRANSIENT_FETCH_ERROR_PATTERN.test(at.message)) return true
  }
  return false
}
