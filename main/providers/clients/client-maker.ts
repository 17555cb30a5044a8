import type { OpenAIProvider } from '@ai-sdk/openai'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { withWholeText } from '@tesselwick/shared/whole-text.ts'
import { wrapLanguageModel, type LanguageModelMiddleware } from 'ai'
import { providerAdapterOf, byProvider } from '../adapters/adapters.ts'
import { compatibleLibrary } from '../adapters/openai-compatible.ts'
import type { ProviderInfo } from '../adapters/provider-adapter.ts'
import { adapterSettings } from './client-settings.ts'

/** A client of the model library, which streams a model's replies. */
export type ModelClient = ReturnType<OpenAIProvider['responses']>
/** Creates the client for a model, given the provider's id for it. */
export type ClientMaker = (modelId: string) => ModelClient
export type ClientOptions = {
  /** Replaces the global `fetch` for all requests of the client. */
  fetch?: typeof fetch
  /** The model that an alias currently stands for. */
  sourceModelIdOf?: (modelId: string) => string | undefined
}

const PROVIDER_TYPE_TO_AI_SDK_INFO = byProvider(({ library }) => library)

/** The model library's support for a kind of connection. Chat completions by default. */
export const getAISDKProviderInfo = (type: AIProviderType): ProviderInfo => PROVIDER_TYPE_TO_AI_SDK_INFO[type] ?? compatibleLibrary

/**
 * Repairs texts that end in half a character, as in a damaged chat or a text that was cut. Otherwise the provider would reject the whole
 * request.
 */
const wholeTextAlone: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  transformParams: ({ params }) => Promise.resolve(withWholeText(params)),
}

/** Creates the clients for a connection's models. They have no provider's key: the proxy adds it to their requests. */
export async function aiSDKForProviderConfig(
  config: AIProviderConfig,
  workspaceServerURL: string,
  options: ClientOptions = {},
): Promise<ClientMaker> {
  const { makeClients = libraryClients } = providerAdapterOf(config)
  const client = await makeClients(config, workspaceServerURL, options)
  return (id) => wrapLanguageModel({ model: client(id), middleware: wholeTextAlone })
}

async function libraryClients(config: AIProviderConfig, workspaceServerURL: string, { fetch }: ClientOptions): Promise<ClientMaker> {
  const settings = adapterSettings(config, workspaceServerURL, fetch)
  const library = await getAISDKProviderInfo(config.type).create(settings, config.type)
  return (id) => library.languageModel(id)
}
