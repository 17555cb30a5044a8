import { createOpenRouter, type OpenRouterProvider } from '@openrouter/ai-sdk-provider'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { createOpenAI } from '@ai-sdk/openai'
import { defaultSettingsMiddleware, wrapLanguageModel } from 'ai'
import { adapterSettings } from './client-settings.ts'
import { stabilizeCacheShape } from './cache-shape.ts'
import type { ClientMaker, ClientOptions, ModelClient } from './client-maker.ts'
import { withReadableReplies } from './readable-replies.ts'

/** How the app identifies itself to OpenRouter, which ranks apps by their use. */
const APP = { name: 'Tesselwick', website: 'https://tesselwick.app' }

/** Lets OpenRouter separate the prompt caches of different connections. The app's own platform knows who is asking. */
const userOf = ({ cacheIdentifier, type }: AIProviderConfig) => (type === 'openrouter' ? { user: cacheIdentifier } : {})

export function createOpenRouterSDK(config: AIProviderConfig, workspaceServerURL: string, send: typeof fetch = fetch): OpenRouterProvider {
  const { apiKey, baseURL } = adapterSettings(config, workspaceServerURL)
  const sendReadable = withReadableReplies(send)
  return createOpenRouter({
    apiKey,
    baseURL,
    appName: APP.name,
    appUrl: APP.website,
    compatibility: 'strict',
    extraBody: userOf(config),
    fetch: async (input, init) => quietOnceStopped(await sendReadable(input, stabilizeCacheShape(init)), init?.signal),
  })
}

/**
 * Ignores errors in a reply's stream after it was stopped. The client drops such a stream without waiting for it, so nobody would handle
 * them.
 */
function quietOnceStopped(response: Response, signal: AbortSignal | null | undefined): Response {
  if (!response.body || !response.headers.get('content-type')?.includes('event-stream')) return response
  const reader = response.body.getReader()
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      try {
        const { done, value } = await reader.read()
        if (!done) return controller.enqueue(value)
      } catch (error) {
        if (!signal?.aborted) throw error
      }
      controller.close()
    },
    cancel: (reason) => reader.cancel(reason).catch(() => {}),
  })
  return new Response(body, response)
}

/** Models that keep their reasoning between turns do so only with the Responses API. The others use chat completions. */
export function createOpenRouterLanguageModel({
  chat,
  config,
  fetch,
  sourceModelIdOf,
  workspaceServerURL,
}: ClientOptions & { chat: ClientMaker; config: AIProviderConfig; workspaceServerURL: string }): ClientMaker {
  const { apiKey, baseURL } = adapterSettings(config, workspaceServerURL)
  const headers = { 'HTTP-Referer': APP.website, 'X-OpenRouter-Title': APP.name }
  const openAI = createOpenAI({ apiKey, baseURL, headers, ...(fetch && { fetch }) })
  const middleware = openRouterResponsesMiddleware(config)
  return (id) =>
    isServedThroughResponses(id, sourceModelIdOf?.(id)) ? wrapLanguageModel({ model: openAI.responses(id), middleware }) : chat(id)
}

/** Keeps options that only OpenRouter understands from the app's own platform, which uses the same client. */
export const asPlatformModel = (model: ModelClient): ModelClient =>
  wrapLanguageModel({ model, middleware: { specificationVersion: 'v4', overrideProvider: () => OUR_MODELS.providerType } })

const isServedThroughResponses = (id: string, sourceId = id) => /^~?openai\/(?:gpt-(?:[5-9]|\d{2})|o\d)/.test(sourceId)

const openRouterResponsesMiddleware = (config: AIProviderConfig) =>
  defaultSettingsMiddleware({ settings: { providerOptions: { openai: { store: false, ...userOf(config) } } } })
