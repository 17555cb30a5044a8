import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { isWorkersAiProviderConfig } from '@tesselwick/ai-gateway/lib/workers-ai.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import { credentialsRefused, refreshExpiredCredentials } from '../accounts/start-accounts.ts'
import { readModelList } from '../claude/account/read-model-list.ts'
import { accountConfigurations } from '../configurations/account-configurations.ts'
import { fetchAndParseAnthropicModels } from './readers/anthropic.ts'
import { fetchAndParseGoogleModels } from './readers/google.ts'
import { fetchAndParseChatGPTAccountModels, fetchAndParseOpenAIModels } from './readers/openai.ts'
import { fetchAndParseOpenAICompatibleModels, fetchAndParseOpenCodeModels, fetchAndParseXAIModels } from './readers/openai-compatible.ts'
import { fetchModelsForOpenRouter } from './readers/openrouter.ts'
import { fetchModelsForVercel } from './readers/vercel.ts'
import { fetchAndParseWorkersAiModels } from './readers/workers-ai.ts'

/** Reads what a connection's provider offers, as raw entries of the catalog. */
export type ModelListReader = (config: AIProviderConfig) => Promise<Result<AIGatewayModel[], TypedError>>

/** A list that is asked for after a long sleep waits for the next token, instead of telling the person that it can't be read. */
const listedFresh =
  (read: ModelListReader): ModelListReader =>
  async (config) => {
    await refreshExpiredCredentials(config.id)
    const listed = await read(accountConfigurations().find(({ id }) => id === config.id) ?? config)
    if (!listed.ok && listed.error instanceof TypedError.Fetch && listed.error.status === 401) credentialsRefused(config.id)
    return listed
  }

/** By kind of connection. All others list their models as OpenAI does. */
export const modelListReaders = new Map<AIProviderType, ModelListReader>([
  ['anthropic', fetchAndParseAnthropicModels],
  ['chatgpt-account', listedFresh(fetchAndParseChatGPTAccountModels)],
  ['claude-account', readModelList],
  ['google', fetchAndParseGoogleModels],
  ['grok-account', listedFresh(fetchAndParseXAIModels)],
  ['openai', fetchAndParseOpenAIModels],
  ['opencode-go', fetchAndParseOpenCodeModels],
  ['opencode-zen', fetchAndParseOpenCodeModels],
  ['openrouter', fetchModelsForOpenRouter],
  ['tesselwick', fetchModelsForOpenRouter],
  ['vercel', fetchModelsForVercel],
  ['x-ai', fetchAndParseXAIModels],
])

export function modelListReader(config: AIProviderConfig): ModelListReader {
  if (isWorkersAiProviderConfig(config)) return fetchAndParseWorkersAiModels
  return modelListReaders.get(config.type) ?? fetchAndParseOpenAICompatibleModels
}
