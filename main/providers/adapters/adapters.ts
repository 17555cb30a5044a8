/*
 * Finds the adapter that says how a provider's models are listed, called and told a reasoning
 * effort. `providerAdapterOf` does so for one configuration, while `byProvider` gathers a single
 * property over the whole table and keeps its order. A kind without an entry gets an empty
 * adapter, so callers must expect any property to be missing.
 */
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { isWorkersAiProviderConfig } from '@tesselwick/ai-gateway/lib/workers-ai.ts'
import { readModelList } from '../claude/account/read-model-list.ts'
import { effortLevelsOf } from '../clients/reasoning-effort.ts'
import { anthropicAdapter, messagesLibrary } from './anthropic.ts'
import { googleAdapter } from './google.ts'
import { cerebrasAdapter, deepInfraAdapter, fireworksAdapter, groqAdapter, togetherAdapter } from './open-model-hosts.ts'
import { chatGPTAccountAdapter, openAIAdapter } from './openai.ts'
import { openCodeAdapter } from './opencode.ts'
import { openRouterAdapter, platformAdapter } from './openrouter.ts'
import type { ProviderAdapter } from './provider-adapter.ts'
import { vercelAdapter } from './vercel.ts'
import { workersAiAdapter } from './workers-ai.ts'
import { xAIAdapter } from './x-ai.ts'

const claudeAccountAdapter: ProviderAdapter = {
  readModels: readModelList,
  // Imported when clients are made, so that loading the table doesn't load this model's code too.
  async makeClients({ configDir, executablePath = '', id }) {
    const { createClaudeAccountLanguageModel } = await import('../claude/model/language-model.ts')
    return createClaudeAccountLanguageModel({ configDir, executablePath, providerConfigId: id })
  },
  dialects: {
    'claude-account': {
      levels: effortLevelsOf('low', 'medium', 'high', 'xhigh', 'max'),
      tell: (effort) => ({ 'claude-account': { effort } }),
    },
  },
}

/** The kinds of providers that differ from OpenAI's chat completions, in order of preference for searches and pictures. */
const PROVIDER_ADAPTERS: Readonly<Partial<Record<AIProviderType, ProviderAdapter>>> = {
  tesselwick: platformAdapter,
  openai: openAIAdapter,
  anthropic: anthropicAdapter,
  google: googleAdapter,
  'chatgpt-account': chatGPTAccountAdapter,
  openrouter: openRouterAdapter,
  vercel: vercelAdapter,
  'x-ai': xAIAdapter,
  'grok-account': xAIAdapter,
  fireworks: fireworksAdapter,
  together: togetherAdapter,
  deepinfra: deepInfraAdapter,
  groq: groqAdapter,
  cerebras: cerebrasAdapter,
  minimax: { library: messagesLibrary },
  'opencode-go': openCodeAdapter,
  'opencode-zen': openCodeAdapter,
  'claude-account': claudeAccountAdapter,
}

/**
 * Workers AI has no entry in the table and is recognised by a check of the configuration. That
 * check must come first, or such a configuration would get whatever its type has in the table.
 */
export const providerAdapterOf = (config: Pick<AIProviderConfig, 'baseURL' | 'type'>): ProviderAdapter =>
  (isWorkersAiProviderConfig(config) ? workersAiAdapter : PROVIDER_ADAPTERS[config.type]) ?? {}

/** Collects one property of all adapters, by kind. */
export const byProvider = <Value>(read: (adapter: ProviderAdapter) => Value | undefined) =>
  Object.fromEntries(
    Object.entries(PROVIDER_ADAPTERS).flatMap(([type, adapter]) => {
      // Only undefined leaves a kind out; false or 0 would be kept. Reading `library`, for
      // example, skips 'claude-account' and keeps 'minimax'. Kinds that share an adapter, such as
      // 'x-ai' and 'grok-account', each get their own entry.
      const value = read(adapter)
      return value === undefined ? [] : [[type, value]]
    }),
  ) as Readonly<Partial<Record<AIProviderType, Value>>>
