/*
 * Picks a signed-in Grok account, builds a client for it and pairs its model with the X search
 * tool, without sending the search itself. A missing account is returned as a failed result, so
 * callers must check `ok` first.
 */
import { xaiTools } from '@ai-sdk/xai'
import type { ToolSet } from 'ai'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { ModelCache } from '../../base/workspace-config.ts'
import { lookupGrokModel } from '../adapters/x-ai.ts'
import { aiSDKForProviderConfig, type ModelClient } from '../clients/client-maker.ts'

/**
 * Taken from the tool's own parameter, so the options follow the library. `NonNullable` is needed
 * because that parameter is optional.
 */
export type XSearchOptions = NonNullable<Parameters<typeof xaiTools.xSearch>[0]>
type Asked = { configs: readonly AIProviderConfig[]; modelCache: ModelCache; options: XSearchOptions; workspaceServerURL: string }
type Searching = { config: AIProviderConfig; model: ModelClient; tools: ToolSet }

/** A model that searches posts on X. This needs a Grok subscription; no other connection can replace it. */
export async function getXSearchModel({
  configs,
  modelCache,
  options,
  workspaceServerURL,
}: Asked): Promise<Result<Searching, InstanceType<typeof TypedError.NotFound>>> {
  // The order of `configs` decides which of several accounts is used.
  const config = configs.find(({ type }) => type === 'grok-account')
  if (!config) return fail(new TypedError.NotFound('No Grok account is signed in.'))
  const clientOf = await aiSDKForProviderConfig(config, workspaceServerURL)
  const model = clientOf(lookupGrokModel(config, modelCache))
  // The key `x_search` is the name under which callers find the tool.
  return ok({ config, model, tools: { x_search: xaiTools.xSearch(options) } as object as ToolSet })
}
