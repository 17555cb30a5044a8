import type { ToolSet } from 'ai'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { readModelRelease } from '@tesselwick/ai-gateway/lib/release-order.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { ModelCache } from '../../base/workspace-config.ts'
import { byProvider } from '../adapters/adapters.ts'
import type { SearchLimits } from '../adapters/provider-adapter.ts'
import { newestFirst } from '../adapters/x-ai.ts'
import { aiSDKForProviderConfig, type ModelClient } from '../clients/client-maker.ts'
import { providerOptionsForModel } from '../clients/provider-options.ts'
import { selectProviderConfigs } from './select-provider-configs.ts'

const SEARCHES = byProvider(({ search }) => search)
/**
 * The kinds whose models can search the web, best first. The app's own platform isn't included: it returns excerpts of pages directly,
 * without a model.
 */
const PROVIDER_TYPE_PRIORITY = Object.keys(SEARCHES) as AIProviderType[]
const LIMITS: SearchLimits = { searches: 3, results: 8 }

/** Small models do searches just as well in a fraction of the time. */
const QUICK_MODEL = /^(?:claude-haiku-[\d.]+|gemini-[\d.]+-flash(?:-preview)?|gpt-[\d.]+-(?:luna|mini))$/

type Searching = {
  config: AIProviderConfig
  model: ModelClient
  providerOptions: ReturnType<typeof providerOptionsForModel>
  tools: ToolSet
}
type Calling = { callingModel: Pick<AIGatewayModel, 'params' | 'providerId'>; modelCache: ModelCache; workspaceServerURL: string }

const filterWebSearchConfigs = (configs: readonly AIProviderConfig[]) =>
  configs.filter(({ type }) => getProviderMetadata(type).tags.includes('webSearch'))

/** A model that searches the web for a chat. Uses the chat's own connection if that has one. */
export async function getWebSearchModel({
  configs,
  ...calling
}: Calling & { configs: readonly AIProviderConfig[] }): Promise<Result<Searching, InstanceType<typeof TypedError.NotFound>>> {
  const preferredProviderConfig = configs.find(({ id }) => id === calling.callingModel.params.providerConfigId)
  if (!preferredProviderConfig) return fail(new TypedError.NotFound('No AI provider found for current model'))
  const searching = filterWebSearchConfigs(configs)
  for (const config of selectProviderConfigs({
    configs: searching,
    preferredProviderConfig,
    providerTypePriority: PROVIDER_TYPE_PRIORITY,
  })) {
    const found = await getAISDKWebSearchModel({ config, ...calling })
    if (found) return ok(found)
  }
  return fail(new TypedError.NotFound('No provider with web search support found'))
}

async function getAISDKWebSearchModel({ callingModel, config, modelCache, workspaceServerURL }: Calling & { config: AIProviderConfig }) {
  const search = SEARCHES[config.type]
  if (!search) return undefined
  const listed = modelCache.read(config.cacheIdentifier)?.filter(({ restricted }) => !restricted) ?? []
  const quick = newestFirst(latestFirst(listed)).find(({ canonicalId }) => QUICK_MODEL.test(canonicalId))
  const own = callingModel.params.providerConfigId === config.id ? callingModel.providerId : undefined
  const id =
    search.modelOf?.(config, modelCache) ??
    quick?.providerId ??
    own ??
    listed.find(({ tags }) => tags.includes('default'))?.providerId ??
    search.unlisted
  if (id === undefined) return undefined
  const model =
    (await search.client?.({ config, id, limits: LIMITS, workspaceServerURL })) ??
    (await aiSDKForProviderConfig(config, workspaceServerURL))(id)
  const reasoning = listed.find(({ providerId }) => providerId === id)?.reasoning
  // The types can't express that tools run by the provider take no input from the app.
  const tools = (await search.tools(LIMITS)) as ToolSet
  return { config, model, providerOptions: providerOptionsForModel(model, { effort: 'low', reasoning }), tools }
}

/** Sorts by version, since Google's list has no dates and begins with models that new keys may no longer use. */
const latestFirst = (models: readonly AIGatewayModel[]) => models.toSorted((one, other) => versionOf(other) - versionOf(one))
const versionOf = ({ canonicalId }: AIGatewayModel) => readModelRelease(canonicalId)?.version ?? 0
