import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { ModelClient } from '../../providers/clients/client-maker.ts'
import { fetchAISDKModel, fetchModel } from '../../providers/fetch-model.ts'
import { getWorkspaceServerURL } from '../../providers/server/server-url.ts'

// How the agent reaches models: with the open workspace's connections, through its own server.

function connections() {
  const { captureException, getAIProviderConfigs, modelCache, modelRoutes } = getWorkspaceConfig()
  return { captureException, configs: getAIProviderConfigs?.() ?? [], modelCache: modelCache ?? NO_CACHE, modelRoutes }
}
const NO_CACHE = { read: () => undefined, write: () => {} }

/** The model that an address names, as this computer reaches it. */
export const findModel = (modelURI: AIGatewayModel['uri']) => fetchModel({ ...connections(), modelURI })

/** The client that asks the model; `fetch` sends its requests. */
export async function modelClientOf({ uri }: Pick<AIGatewayModel, 'uri'>, fetch?: typeof globalThis.fetch): Promise<Result<ModelClient>> {
  return fetchAISDKModel({ ...connections(), fetch, modelURI: uri, workspaceServerURL: getWorkspaceServerURL() })
}
