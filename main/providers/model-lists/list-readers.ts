import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { isWorkersAiProviderConfig } from '@tesselwick/ai-gateway/lib/workers-ai.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import { credentialsRefused, refreshExpiredCredentials } from '../accounts/start-accounts.ts'
import { providerAdapterOf, byProvider } from '../adapters/adapters.ts'
import { fetchAndParseOpenAICompatibleModels } from '../adapters/openai-compatible.ts'
import { accountConfigurations } from '../configurations/account-configurations.ts'

/** Reads a connection's models from its provider as raw catalog entries. */
export type ModelListReader = (config: AIProviderConfig) => Promise<Result<AIGatewayModel[], TypedError>>

/** Waits for a new token first. Otherwise, after the computer was asleep for long, the person would be told that the list can't be read. */
const listedFresh =
  (read: ModelListReader): ModelListReader =>
  async (config) => {
    await refreshExpiredCredentials(config.id)
    const listed = await read(accountConfigurations().find(({ id }) => id === config.id) ?? config)
    if (!listed.ok && listed.error instanceof TypedError.Fetch && listed.error.status === 401) credentialsRefused(config.id)
    return listed
  }

const RENEWED: ReadonlySet<string> = new Set<AIProviderType>(['chatgpt-account', 'grok-account'])

/** By kind of connection. All others list their models as OpenAI does. */
export const modelListReaders = new Map<string, ModelListReader>(
  Object.entries(byProvider(({ readModels }) => readModels)).map(([type, read]) => [type, RENEWED.has(type) ? listedFresh(read) : read]),
)

export function modelListReader(config: AIProviderConfig): ModelListReader {
  const read = isWorkersAiProviderConfig(config) ? providerAdapterOf(config).readModels : modelListReaders.get(config.type)
  return read ?? fetchAndParseOpenAICompatibleModels
}
