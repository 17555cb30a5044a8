import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import { baseURLWithDefault, lacksKey, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata, isLocalServer } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { isWorkersAiProviderConfig } from '@tesselwick/ai-gateway/lib/workers-ai.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import {
  fetchAnthropicModels,
  fetchGoogleModels,
  fetchOpenAICompatibleModels,
  fetchOpenAIModels,
  fetchWithKey,
  type ListAnswer,
} from '../model-lists/list-requests.ts'
import { searchWorkersAiModels } from '../model-lists/readers/workers-ai.ts'
import { apiURL } from '../proxy/addresses.ts'
import { connectionProblem, type ConnectionField } from './connection-problem.ts'

/** A check that failed; `field` is the one to change, where that helps. */
export type FailedCheck = InstanceType<typeof TypedError.VerificationFailed> & { field?: ConnectionField }
type Verified = Promise<Result<true, FailedCheck>>

/** Asks a connection's provider for something that only a working key gets, or any answer of a running server. */
export async function verifyAPIKey(config: AIProviderConfig): Verified {
  const { name } = getProviderMetadata(config.type)
  const baseURL = baseURLWithDefault(config)
  const errorMessage = `Unable to verify ${name} API key`
  if (!baseURL) return refuse(`Please enter a base URL for ${name}`, { field: 'baseURL' })
  if (lacksKey(config)) return refuseFor(config, errorMessage)
  if (isWorkersAiProviderConfig(config)) return passes(config, searchWorkersAiModels(config, { cache: false, pageSize: 1 }), errorMessage)
  if (isLocalServer(config.type)) return verifyWithModelsEndpoint(config, `${name} doesn’t appear to be running`)
  switch (config.type) {
    case 'opencode-go':
    case 'opencode-zen':
      return verifyOpenCodeApiKey(config, baseURL)
    case 'openrouter':
      // Any key may ask about itself; what the account has left is told to some keys alone.
      return passes(config, fetchWithKey(config, apiURL({ config, path: '/key' }), { cache: false }), errorMessage)
    default:
      return verifyWithModelsEndpoint(config, errorMessage)
  }
}

const refuse = (message: string, { cause, field }: { cause?: unknown; field?: ConnectionField } = {}) =>
  fail<FailedCheck>(Object.assign(new TypedError.VerificationFailed(message, { cause }), { field }))

/** Says after the failure itself what brought it about, and what helps. */
function refuseFor(config: AIProviderConfig, errorMessage: string, cause?: unknown) {
  const { field, why } = connectionProblem(cause, config)
  return refuse(`${errorMessage}. ${why}`, { cause, field })
}

async function passes(config: AIProviderConfig, answer: Promise<Result<unknown>>, errorMessage: string): Verified {
  const given = await answer
  return given.ok ? ok(true) : refuseFor(config, errorMessage, given.error)
}

export function verifyWithModelsEndpoint(config: AIProviderConfig, errorMessage = 'Unable to verify API key'): Verified {
  return passes(config, listModels(config), errorMessage)
}

function listModels(config: AIProviderConfig): ListAnswer {
  const fresh = { cache: false }
  switch (config.type) {
    case 'anthropic':
      return fetchAnthropicModels(config, fresh)
    case 'google':
      return fetchGoogleModels(config, fresh)
    case 'openai':
      return fetchOpenAIModels(config, fresh)
    default:
      return fetchOpenAICompatibleModels(config, fresh)
  }
}

/** OpenCode shows its models to everyone: only the usage of the Go plan asks for the key, which serves both kinds. */
export async function verifyOpenCodeApiKey(config: AIProviderConfig, baseURL: string): Verified {
  const isGo = config.type === 'opencode-go'
  const answer = await fetchWithKey(config, `${baseURL}${isGo ? '' : '/go'}/v1/usage`, { cache: false })
  if (answer.ok) return ok(true)
  const { status } = answer.error
  if (status === undefined || status === 401) return refuseFor(config, 'Unable to verify OpenCode API key', answer.error)
  if (status === 403 && isGo) return refuse('This OpenCode key has no Go subscription', { cause: answer.error, field: 'apiKey' })
  // Newer keys are answered by another service, in ways not published: none of them is turned away here.
  return ok(true)
}
