import { xaiTools } from '@ai-sdk/xai'
import type { ToolSet } from 'ai'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { ModelCache } from '../../base/workspace-config.ts'
import { aiSDKForProviderConfig, type ModelClient } from '../clients/client-maker.ts'

/** xAI has it stand for a model of its own choice. */
const X_SEARCH_FALLBACK_MODEL = 'grok-latest'

export type XSearchOptions = NonNullable<Parameters<typeof xaiTools.xSearch>[0]>
type Asked = { configs: readonly AIProviderConfig[]; modelCache: ModelCache; options: XSearchOptions; workspaceServerURL: string }
type Searching = { config: AIProviderConfig; model: ModelClient; tools: ToolSet }

/** A model that looks through the posts on X. Only a Grok subscription may: no other connection stands in for it. */
export function getXSearchModel({
  configs,
  modelCache,
  options,
  workspaceServerURL,
}: Asked): Result<Searching, InstanceType<typeof TypedError.NotFound>> {
  const config = configs.find(({ type }) => type === 'grok-account')
  if (!config) return fail(new TypedError.NotFound('No Grok account is signed in.'))
  const model = aiSDKForProviderConfig(config, workspaceServerURL)(lookupGrokModel(config, modelCache))
  return ok({ config, model, tools: { x_search: xaiTools.xSearch(options) } as object as ToolSet })
}

/** The account's model for a search: one that does not think first answers in a fraction of the time. */
export function lookupGrokModel({ cacheIdentifier }: Pick<AIProviderConfig, 'cacheIdentifier'>, modelCache: ModelCache): string {
  const models = newestFirst(modelCache.read(cacheIdentifier) ?? [])
  const found =
    models.find(({ canonicalId }) => canonicalId.includes('non-reasoning')) ?? models.find(({ tags }) => tags.includes('default'))
  return found?.providerId ?? X_SEARCH_FALLBACK_MODEL
}

/** By the day of release; one without a date comes last. */
export const newestFirst = (models: readonly AIGatewayModel[]): AIGatewayModel[] =>
  models.toSorted((one, other) => {
    const [first, second] = [one.releasedAt ?? '', other.releasedAt ?? '']
    return first === second ? 0 : first < second ? 1 : -1
  })
