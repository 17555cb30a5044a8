import { anthropic } from '@ai-sdk/anthropic'
import { google } from '@ai-sdk/google'
import { openai } from '@ai-sdk/openai'
import { xaiTools } from '@ai-sdk/xai'
import { gateway, type ToolSet } from 'ai'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { readModelRelease } from '@tesselwick/ai-gateway/lib/release-order.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { ModelCache } from '../../base/workspace-config.ts'
import { aiSDKForProviderConfig, type ModelClient } from '../clients/client-maker.ts'
import { createOpenRouterSDK } from '../clients/openrouter.ts'
import { providerOptionsForModel } from '../clients/provider-options.ts'
import { selectProviderConfigs } from './select-provider-configs.ts'
import { lookupGrokModel, newestFirst } from './x-search-model.ts'

/**
 * The kinds whose models search the web, best first. Our own platform is not among them: it is asked for excerpts of pages, without a
 * model in between.
 */
const PROVIDER_TYPE_PRIORITY: readonly AIProviderType[] = [
  'openai',
  'anthropic',
  'google',
  'chatgpt-account',
  'openrouter',
  'vercel',
  'x-ai',
  'grok-account',
]
const MOST_SEARCHES = 3
const MOST_RESULTS = 8

/** Looking something up is quick work: the small models of each line do it as well, in a fraction of the time. */
const QUICK_MODEL = /^(?:claude-haiku-[\d.]+|gemini-[\d.]+-flash(?:-preview)?|gpt-[\d.]+-(?:luna|mini))$/
/** Where the connection's models were not listed yet. */
const UNLISTED: Partial<Record<AIProviderType, string>> = {
  anthropic: 'claude-haiku-4-5',
  'chatgpt-account': 'gpt-5.4-mini',
  google: 'gemini-flash-latest',
  openai: 'gpt-5.4-mini',
  openrouter: 'openrouter/auto',
  vercel: 'google/gemini-3-flash',
}

type Searching = {
  config: AIProviderConfig
  model: ModelClient
  providerOptions: ReturnType<typeof providerOptionsForModel>
  tools: ToolSet
}
type Calling = { callingModel: Pick<AIGatewayModel, 'params' | 'providerId'>; modelCache: ModelCache; workspaceServerURL: string }

const filterWebSearchConfigs = (configs: readonly AIProviderConfig[]) =>
  configs.filter(({ type }) => getProviderMetadata(type).tags.includes('webSearch'))

/** A model that searches the web for a chat, of the chat's own connection where that has one. */
export function getWebSearchModel({
  configs,
  ...calling
}: Calling & { configs: readonly AIProviderConfig[] }): Result<Searching, InstanceType<typeof TypedError.NotFound>> {
  const preferredProviderConfig = configs.find(({ id }) => id === calling.callingModel.params.providerConfigId)
  if (!preferredProviderConfig) return fail(new TypedError.NotFound('No AI provider found for current model'))
  const searching = filterWebSearchConfigs(configs)
  for (const config of selectProviderConfigs({
    configs: searching,
    preferredProviderConfig,
    providerTypePriority: PROVIDER_TYPE_PRIORITY,
  })) {
    const found = getAISDKWebSearchModel({ config, ...calling })
    if (found) return ok(found)
  }
  return fail(new TypedError.NotFound('No provider with web search support found'))
}

function getAISDKWebSearchModel({ callingModel, config, modelCache, workspaceServerURL }: Calling & { config: AIProviderConfig }) {
  const listed = modelCache.read(config.cacheIdentifier)?.filter(({ restricted }) => !restricted) ?? []
  const quick = newestFirst(latestFirst(listed)).find(({ canonicalId }) => QUICK_MODEL.test(canonicalId))
  const isGrok = config.type === 'x-ai' || config.type === 'grok-account'
  const own = callingModel.params.providerConfigId === config.id ? callingModel.providerId : undefined
  const id = isGrok
    ? lookupGrokModel(config, modelCache)
    : (quick?.providerId ?? own ?? listed.find(({ tags }) => tags.includes('default'))?.providerId ?? UNLISTED[config.type])
  const tools = SEARCH_TOOLS[config.type]
  if (id === undefined || !tools) return undefined
  const model =
    config.type === 'openrouter'
      ? // Its own search comes with the request, whatever the model.
        createOpenRouterSDK(config, workspaceServerURL).chat(id, { plugins: [{ id: 'web', max_results: MOST_RESULTS }] })
      : aiSDKForProviderConfig(config, workspaceServerURL)(id)
  const reasoning = listed.find(({ providerId }) => providerId === id)?.reasoning
  return { config, model, providerOptions: providerOptionsForModel(model, { effort: 'low', reasoning }), tools }
}

/** Google's list tells no dates, and begins with models that new keys may no longer use. */
const latestFirst = (models: readonly AIGatewayModel[]) => models.toSorted((one, other) => versionOf(other) - versionOf(one))
const versionOf = ({ canonicalId }: AIGatewayModel) => readModelRelease(canonicalId)?.version ?? 0

/** The tools that a provider runs itself take no input of ours, which their types cannot say. */
const hosted = (tools: object) => tools as ToolSet
const openAISearch = hosted({ web_search: openai.tools.webSearch({}) })
const grokSearch = hosted({ web_search: xaiTools.webSearch({}) })
const SEARCH_TOOLS: Partial<Record<AIProviderType, ToolSet>> = {
  anthropic: hosted({ web_search: anthropic.tools.webSearch_20250305({ maxUses: MOST_SEARCHES }) }),
  'chatgpt-account': openAISearch,
  google: hosted({ google_search: google.tools.googleSearch({}) }),
  'grok-account': grokSearch,
  openai: openAISearch,
  openrouter: hosted({}),
  vercel: hosted({ perplexity_search: gateway.tools.perplexitySearch({ maxResults: MOST_RESULTS }) }),
  'x-ai': grokSearch,
}
