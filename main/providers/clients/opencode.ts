import { createGoogle } from '@ai-sdk/google'
import { createOpenAI } from '@ai-sdk/openai'
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { defaultSettingsMiddleware, wrapLanguageModel } from 'ai'
import { adapterSettings } from './client-settings.ts'
import type { ClientMaker } from './client-maker.ts'
import { createMessagesSDK } from './messages.ts'
import { withReadableReplies } from './readable-replies.ts'

type OpenCodeEndpoint = 'chat' | 'google' | 'messages' | 'responses'

/** Other makers' models that OpenCode serves through Anthropic's API. */
const MESSAGES_MODELS: Partial<Record<AIProviderType, ReadonlySet<string>>> = {
  'opencode-go': new Set(['minimax-m2.5', 'minimax-m2.7', 'minimax-m3']),
}

/** The API through which OpenCode serves a model. Most open models use chat completions, including any added later. */
export function openCodeEndpoint(type: AIProviderType, modelId: string): OpenCodeEndpoint {
  if (modelId.startsWith('claude-') || MESSAGES_MODELS[type]?.has(modelId)) return 'messages'
  if (modelId.startsWith('gemini-')) return 'google'
  if (/^(?:gpt-|muse-spark-|grok-(?!code$))/.test(modelId)) return 'responses'
  return 'chat'
}

export function createOpenCodeLanguageModel(
  config: AIProviderConfig,
  workspaceServerURL: string,
  fetch?: typeof globalThis.fetch,
): ClientMaker {
  const settings = adapterSettings(config, workspaceServerURL, fetch)
  const messages = createMessagesSDK(settings)
  const google = createGoogle(settings)
  const openAI = createOpenAI(settings)
  const compatible = createOpenAICompatible({ ...settings, fetch: withReadableReplies(fetch), name: config.type, includeUsage: true })
  const middleware = defaultSettingsMiddleware({ settings: { providerOptions: { openai: { store: false } } } })
  return (id) => {
    switch (openCodeEndpoint(config.type, id)) {
      case 'chat':
        return compatible.chatModel(id)
      case 'google':
        return google(id)
      case 'messages':
        return messages.languageModel(id)
      case 'responses':
        return wrapLanguageModel({ model: openAI.responses(id), middleware })
    }
  }
}
