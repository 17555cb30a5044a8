import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { fail, type Result } from '@tesselwick/shared/result.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { claudeAccountStatusKnown } from '../../providers/claude/account/status.ts'
import type { ModelClient } from '../../providers/clients/client-maker.ts'
import { connectionsReadable, whyConnectionsAreLocked } from '../../providers/configurations/provider-configs-store.ts'
import { fetchAISDKModel, fetchModel } from '../../providers/fetch-model.ts'
import { reachWorkspaceServer } from '../../providers/server/server-url.ts'

// Returns how the agent reaches models: the open workspace's connections, through the workspace's own server.

function connections() {
  const { captureException, getAIProviderConfigs, modelCache, modelRoutes } = getWorkspaceConfig()
  return { captureException, configs: getAIProviderConfigs?.() ?? [], modelCache: modelCache ?? NO_CACHE, modelRoutes }
}
const NO_CACHE = { read: () => undefined, write: () => {} }

/** Finds the model for an address, as this computer reaches it. If it can't be found because the keyring is locked, the error says so. */
export async function findModel(modelURI: AIGatewayModel['uri']): Promise<Result<AIGatewayModel, TypedError>> {
  const find = () => fetchModel({ ...connections(), modelURI })
  // Right after launch, Claude Code may not have reported yet whether it is signed in.
  if (readModelURI(modelURI)?.provider === 'claude-account') await claudeAccountStatusKnown()
  const found = await find()
  if (found.ok || !whyConnectionsAreLocked()) return found
  await connectionsReadable()
  const why = whyConnectionsAreLocked()
  return why ? fail(new TypedError.KeysLocked(why)) : find()
}

/** Finds the model for a request that the person makes. If there is none, the error tells them what to do instead of naming an address. */
export async function chosenModel(modelURI: AIGatewayModel['uri']): Promise<AIGatewayModel> {
  const found = await findModel(modelURI)
  if (found.ok) return found.value
  const isGone = found.error instanceof TypedError.NotFound || found.error instanceof TypedError.NotListed
  throw isGone ? new TypedError.NotFound('Its model isn’t there any more: choose another one.', { cause: found.error }) : found.error
}

/** Returns the client for a model. `fetch` sends its requests. */
export async function modelClientOf({ uri }: Pick<AIGatewayModel, 'uri'>, fetch?: typeof globalThis.fetch): Promise<Result<ModelClient>> {
  return fetchAISDKModel({ ...connections(), fetch, modelURI: uri, workspaceServerURL: await reachWorkspaceServer() })
}
