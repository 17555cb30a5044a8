import type { OpenAIProvider } from '@ai-sdk/openai'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { isWorkersAiProviderConfig } from '@tesselwick/ai-gateway/lib/workers-ai.ts'
import { withWholeText } from '@tesselwick/shared/whole-text.ts'
import { wrapLanguageModel, type LanguageModelMiddleware } from 'ai'
import { createClaudeAccountLanguageModel } from '../claude/model/language-model.ts'
import { adapterSettings, getAISDKProviderInfo } from './adapters.ts'
import { createOpenAISDK } from './openai.ts'
import { createOpenCodeLanguageModel } from './opencode.ts'
import { createOpenRouterLanguageModel, createOpenRouterSDK } from './openrouter.ts'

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
export type MakeClients = (config: AIProviderConfig, workspaceServerURL: string, options: ClientOptions) => ClientMaker

const openRouterShaped: MakeClients = (config, workspaceServerURL, { fetch, sourceModelIdOf }) => {
  const openRouter = createOpenRouterSDK(config, workspaceServerURL, fetch)
  return createOpenRouterLanguageModel({ chat: (id) => openRouter.chat(id), config, fetch, sourceModelIdOf, workspaceServerURL })
}
const responses: MakeClients = (config, workspaceServerURL, { fetch }) => {
  const openAI = createOpenAISDK(config, workspaceServerURL, fetch)
  return (id) => openAI.responses(id)
}
const openCode: MakeClients = (config, workspaceServerURL, { fetch }) => createOpenCodeLanguageModel(config, workspaceServerURL, fetch)

const claude: MakeClients = ({ configDir, executablePath = '', id }) =>
  createClaudeAccountLanguageModel({ configDir, executablePath, providerConfigId: id })

const makers = new Map<AIProviderType, MakeClients>([
  ['chatgpt-account', responses],
  ['claude-account', claude],
  ['openai', responses],
  ['opencode-go', openCode],
  ['opencode-zen', openCode],
  ['openrouter', openRouterShaped],
  ['tesselwick', openRouterShaped],
])

/** A chat that was stored with half a character in it, or a text cut for a question beside it, would be refused whole. */
const wholeTextAlone: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  transformParams: ({ params }) => Promise.resolve(withWholeText(params)),
}

/** The clients of a connection's models. They hold no key of a provider: the proxy puts it on their requests. */
export function aiSDKForProviderConfig(config: AIProviderConfig, workspaceServerURL: string, options: ClientOptions = {}): ClientMaker {
  const client = (makers.get(config.type) ?? makerOf(config))(config, workspaceServerURL, options)
  return (id) => wrapLanguageModel({ model: client(id), middleware: wholeTextAlone })
}

function makerOf(kind: AIProviderConfig): MakeClients {
  if (isWorkersAiProviderConfig(kind)) {
    return (config, workspaceServerURL, { fetch }) => {
      const openAI = createOpenAISDK(config, workspaceServerURL, fetch)
      return (id) => openAI.chat(id)
    }
  }
  return (config, workspaceServerURL, { fetch }) => {
    const adapter = getAISDKProviderInfo(config.type).create(adapterSettings(config, workspaceServerURL, fetch), config.type)
    return (id) => adapter.languageModel(id)
  }
}
