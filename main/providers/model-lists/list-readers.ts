import type { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { isWorkersAiProviderConfig } from '@tesselwick/ai-gateway/lib/workers-ai.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import { fetchAndParseAnthropicModels } from './readers/anthropic.ts'
import { fetchAndParseGoogleModels } from './readers/google.ts'
import { fetchAndParseChatGPTAccountModels, fetchAndParseOpenAIModels } from './readers/openai.ts'
import { fetchAndParseOpenAICompatibleModels, fetchAndParseOpenCodeModels, fetchAndParseXAIModels } from './readers/openai-compatible.ts'
import { fetchModelsForOpenRouter } from './readers/openrouter.ts'
import { fetchModelsForVercel } from './readers/vercel.ts'
import { fetchAndParseWorkersAiModels } from './readers/workers-ai.ts'

/** Reads what a connection's provider offers, as raw entries of the catalog. */
export type ModelListReader = (config: AIProviderConfig) => Promise<Result<AIGatewayModel[], TypedError>>

const readers = new Map<AIProviderType, ModelListReader>([
  ['anthropic', fetchAndParseAnthropicModels],
  ['chatgpt-account', fetchAndParseChatGPTAccountModels],
  ['google', fetchAndParseGoogleModels],
  ['grok-account', fetchAndParseXAIModels],
  ['openai', fetchAndParseOpenAIModels],
  ['opencode-go', fetchAndParseOpenCodeModels],
  ['opencode-zen', fetchAndParseOpenCodeModels],
  ['openrouter', fetchModelsForOpenRouter],
  ['tesselwick', fetchModelsForOpenRouter],
  ['vercel', fetchModelsForVercel],
  ['x-ai', fetchAndParseXAIModels],
])

/** A kind of connection with a list of its own joins here; a reader may load what it needs at its first use. */
export function registerModelList(type: AIProviderType, reader: ModelListReader) {
  readers.set(type, reader)
}

export function modelListReader(config: AIProviderConfig): ModelListReader {
  if (isWorkersAiProviderConfig(config)) return fetchAndParseWorkersAiModels
  return readers.get(config.type) ?? fetchAndParseOpenAICompatibleModels
}
