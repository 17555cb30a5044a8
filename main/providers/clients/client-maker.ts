import type { OpenAIProvider } from '@ai-sdk/openai'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { withWholeText } from '@tesselwick/shared/whole-text.ts'
import { wrapLanguageModel, type LanguageModelMiddleware } from 'ai'
import { adapterOf, byProvider } from '../adapters/adapters.ts'
import { compatibleLibrary } from '../adapters/openai-compatible.ts'
import type { ProviderInfo } from '../adapters/provider-adapter.ts'
import { adapterSettings } from './client-settings.ts'

/** A client of the model library: what streams a model's reply. */
export type ModelClient = ReturnType<OpenAIProvider['responses']>
/** From the id that a provider knows a model by to its client. */
export type ClientMaker = (modelId: string) => ModelClient
export type ClientOptions = {
  /** Sends every request of the client in place of the global one. */
  fetch?: typeof fetch
  /** The model that an alias stands for right now. */
  sourceModelIdOf?: (modelId: string) => string | undefined
}

const PROVIDER_TYPE_TO_AI_SDK_INFO = byProvider(({ library }) => library)

/** How the model library drives a kind of connection: by chat completions, where nothing else is said. */
export const getAISDKProviderInfo = (type: AIProviderType): ProviderInfo => PROVIDER_TYPE_TO_AI_SDK_INFO[type] ?? compatibleLibrary

/** A chat that was stored with half a character in it, or a text cut for a question beside it, would be refused whole. */
const wholeTextAlone: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  transformParams: ({ params }) => Promise.resolve(withWholeText(params)),
}

/** The clients of a connection's models. They hold no key of a provider: the proxy puts it on their requests. */
export async function aiSDKForProviderConfig(
  config: AIProviderConfig,
  workspaceServerURL: string,
  options: ClientOptions = {},
): Promise<ClientMaker> {
  const { makeClients = libraryClients } = adapterOf(config)
  const client = await makeClients(config, workspaceServerURL, options)
  return (id) => wrapLanguageModel({ model: client(id), middleware: wholeTextAlone })
}

async function libraryClients(config: AIProviderConfig, workspaceServerURL: string, { fetch }: ClientOptions): Promise<ClientMaker> {
  const settings = adapterSettings(config, workspaceServerURL, fetch)
  const library = await getAISDKProviderInfo(config.type).create(settings, config.type)
  return (id) => library.languageModel(id)
}
