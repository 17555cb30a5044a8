/*
 * Picks the library that talks to a kind of connection and builds the settings it is created with.
 * A table assigns libraries to the kinds that need a particular one, and the rest fall back to
 * chat completions through the OpenAI-compatible library, with wrappers around `fetch`. The
 * settings carry the internal key and an address at the proxy, whose path depends on the
 * provider's row and on the base address the person configured.
 */
import { createGoogle } from '@ai-sdk/google'
import { createGroq } from '@ai-sdk/groq'
import { createOpenAI, type OpenAIProvider } from '@ai-sdk/openai'
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import { createXai } from '@ai-sdk/xai'
import { createOpenRouter } from '@openrouter/ai-sdk-provider'
import { baseURLWithDefault, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { providerRow } from '@tesselwick/ai-gateway/lib/providers.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { createGateway } from 'ai'
import { internalURL, openAIFolder } from '../proxy/addresses.ts'
import { getInternalKey } from '../server/internal-key.ts'
import { withUserMessagesJoined } from './joined-messages.ts'
import { createMessagesSDK } from './messages.ts'
import { withMissedEnd } from './missed-end.ts'
import { withReadableReplies } from './readable-replies.ts'
import { withoutUsageWhereRefused } from './without-usage.ts'

export type AdapterSettings = { apiKey: string; baseURL: string; fetch?: typeof fetch }
/**
 * The return type is borrowed from OpenAI's library, so the compiler rejects any `create` whose
 * models don't fit it.
 */
type Adapter = { languageModel(modelId: string): ReturnType<OpenAIProvider['languageModel']> }
export type ProviderInfo = {
  /** The package of the model library that drives this kind. */
  package: string
  /** The names under which programs find such a provider's key and address. */
  envVars: { apiKey: string; baseURL: string }
  create: (settings: AdapterSettings, type: AIProviderType) => Adapter
}

/**
 * `named('GROQ')` gives `GROQ_API_KEY` and `GROQ_BASE_URL`.
 */
const named = (prefix: string) => ({ apiKey: `${prefix}_API_KEY`, baseURL: `${prefix}_BASE_URL` })
const openAI: ProviderInfo = { package: '@ai-sdk/openai', envVars: named('OPENAI'), create: createOpenAI }
const anthropic: ProviderInfo = {
  package: '@ai-sdk/anthropic',
  envVars: named('ANTHROPIC'),
  create: createMessagesSDK,
}
const openRouter: ProviderInfo = { package: '@openrouter/ai-sdk-provider', envVars: named('OPENROUTER'), create: createOpenRouter }
const xAI: ProviderInfo = {
  package: '@ai-sdk/xai',
  envVars: named('XAI'),
  // Wrapped so that `languageModel` goes explicitly to the Responses API.
  create(settings) {
    const xai = createXai(settings)
    return { languageModel: (id) => xai.responses(id) }
  },
}
const USES_OWN_TEMPLATES: ReadonlySet<AIProviderType> = new Set<AIProviderType>(['jan', 'lmstudio', 'localai', 'openai-compatible'])

const compatible: ProviderInfo = {
  package: '@ai-sdk/openai-compatible',
  envVars: named('OPENAI'),
  // `fetch` must come after the spread settings, or the plain one would replace the wrapped one. A
  // request passes through `withReadableReplies` first and `withoutUsageWhereRefused` second, and
  // the reply comes back in the opposite order.
  create: (settings, name) =>
    createOpenAICompatible({
      ...settings,
      fetch: withReadableReplies(withoutUsageWhereRefused(settings.fetch)),
      name,
      includeUsage: true,
      ...(USES_OWN_TEMPLATES.has(name) && { transformRequestBody: withUserMessagesJoined }),
    }),
}

/**
 * Partial on purpose: a kind without a row here gets `compatible` from the lookup below.
 */
const PROVIDER_TYPE_TO_AI_SDK_INFO: Partial<Record<AIProviderType, ProviderInfo>> = {
  anthropic,
  'chatgpt-account': openAI,
  google: {
    package: '@ai-sdk/google',
    envVars: named('GOOGLE_GENERATIVE_AI'),
    create: createGoogle,
  },
  'grok-account': xAI,
  groq: { package: '@ai-sdk/groq', envVars: named('GROQ'), create: createGroq },
  minimax: anthropic,
  openai: openAI,
  openrouter: openRouter,
  tesselwick: openRouter,
  vercel: {
    package: '@ai-sdk/gateway',
    envVars: named('AI_GATEWAY'),
    create: (settings) => createGateway({ ...settings, fetch: withMissedEnd(settings.fetch) }),
  },
  'x-ai': xAI,
}

/** How the model library drives a kind of connection: by chat completions, where nothing else is said. */
export const getAISDKProviderInfo = (type: AIProviderType): ProviderInfo => PROVIDER_TYPE_TO_AI_SDK_INFO[type] ?? compatible
export const getPackageForProviderType = (type: AIProviderType): string => getAISDKProviderInfo(type).package

/** What every adapter of a connection is made with: our own key and the proxy's address. */
export function adapterSettings(config: AIProviderConfig, workspaceServerURL: string, fetch?: typeof globalThis.fetch): AdapterSettings {
  return {
    apiKey: getInternalKey(),
    baseURL: internalURL({ config, workspaceServerURL }) + apiFolder(config),
    ...(fetch && { fetch }),
  }
}

/** Where the API lies below the connection's base address: models are spoken to where they were listed. */
function apiFolder(config: AIProviderConfig): string {
  const { chatFolder, folders } = providerRow(config.type).api
  // The proxy finds it by itself.
  if (folders) return ''
  // Only a missing `chatFolder` ends here. An empty one goes on to the next line, where
  // `endsWith('')` is true and nothing is added.
  if (chatFolder === undefined) return openAIFolder(config)
  return baseURLWithDefault(config).endsWith(chatFolder) ? '' : openAIFolder(config) + chatFolder
}
