import { baseURLWithDefault, lacksKey, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata, isLocalServer } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { ok, type Result } from '@tesselwick/shared/result.ts'
import { providerAdapterOf } from '../adapters/adapters.ts'
import { fetchOpenAICompatibleModels } from '../model-lists/list-requests.ts'
import { refuse, refuseFor, type FailedCheck } from './connection-problem.ts'

type Verified = Promise<Result<true, FailedCheck>>

/** Sends a connection's provider a request that only a valid key can make. For a local server, any answer will do. */
export async function verifyAPIKey(config: AIProviderConfig): Verified {
  const { name } = getProviderMetadata(config.type)
  const baseURL = baseURLWithDefault(config)
  const errorMessage = `Couldn’t check the ${name} API key`
  if (!baseURL) return refuse(`Please enter a base URL for ${name}`, { field: 'baseURL' })
  if (lacksKey(config)) return refuseFor(config, errorMessage)
  if (isLocalServer(config.type)) return verifyWithModelsEndpoint(config, `${name} doesn’t appear to be running`)
  const { verifyKey } = providerAdapterOf(config)
  return verifyKey ? verifyKey(config) : verifyWithModelsEndpoint(config, errorMessage)
}

/** Requests the list of models, or whatever else this provider shows only for a valid key. */
async function verifyWithModelsEndpoint(config: AIProviderConfig, errorMessage = 'Couldn’t check the API key'): Verified {
  const { tryKey = (asked) => fetchOpenAICompatibleModels(asked, { cache: false }) } = providerAdapterOf(config)
  const answer = await tryKey(config)
  return answer.ok ? ok(true) : refuseFor(config, errorMessage, answer.error)
}
