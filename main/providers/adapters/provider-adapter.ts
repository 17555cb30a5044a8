import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import type { ImageModel } from 'ai'
import type { ModelCache } from '../../base/workspace-config.ts'
import type { ClientMaker, ClientOptions, ModelClient } from '../clients/client-maker.ts'
import type { ClientSettings } from '../clients/client-settings.ts'
import type { Dialect } from '../clients/reasoning-effort.ts'
import type { FailedCheck } from '../configurations/connection-problem.ts'
import type { ModelListReader } from '../model-lists/list-readers.ts'
import type { ListAnswer } from '../model-lists/list-requests.ts'

/**
 * How a kind of provider differs from one with OpenAI's chat completions API, as far as its row of data can't say it. Windows wait for
 * these modules before they show their first lists, so the model library's code for a provider is loaded only when a client is created.
 */
export type ProviderAdapter = {
  readModels?: ModelListReader
  /** Sends a request that only a valid key can make, for providers whose list of models doesn't serve for that. */
  tryKey?: (config: AIProviderConfig) => ListAnswer
  /** For providers whose response alone doesn't show whether the key is valid. */
  verifyKey?: (config: AIProviderConfig) => Promise<Result<true, FailedCheck>>
  /** The model library's support for this provider. */
  library?: ProviderInfo
  /** Creates the clients for its models, if the library's support alone isn't enough. */
  makeClients?: (config: AIProviderConfig, workspaceServerURL: string, options: ClientOptions) => Promise<ClientMaker>
  /** How clients express how much a model should think, by the clients' names for their provider. */
  dialects?: Readonly<Record<string, Dialect>>
  search?: WebSearch
  images?: ImageCapabilities & {
    /** The largest number of source pictures for a request. */
    mostSources?: number
    model: (making: ImageMaking) => Promise<ImageClient>
  }
}

export type ProviderInfo = {
  /** The package with the clients for this kind. */
  package: string
  /** The environment variables in which programs look for this provider's key and address. */
  envVars: { apiKey: string; baseURL: string }
  create: (settings: ClientSettings, type: AIProviderType) => Promise<{ languageModel(modelId: string): ModelClient }>
}
export const envVarsOf = (prefix: string): ProviderInfo['envVars'] => ({ apiKey: `${prefix}_API_KEY`, baseURL: `${prefix}_BASE_URL` })

/** Limits how much a single search may look through. */
export type SearchLimits = { searches: number; results: number }
type WebSearch = {
  /** The search tools for its models. The provider runs them itself. */
  tools: (limits: SearchLimits) => Promise<object>
  /** The model to search with while the connection's models haven't been listed yet. */
  unlisted?: string
  /** Chooses a model for searches. */
  modelOf?: (config: AIProviderConfig, modelCache: ModelCache) => string
  /** For providers whose search is part of the request, whatever the model. */
  client?: (asked: { config: AIProviderConfig; id: string; limits: SearchLimits; workspaceServerURL: string }) => Promise<ModelClient>
}

/** `standard`: a parameter of the model library itself. `providerOption`: passed among the provider's options, under its own name. */
type ParameterSpec = { values: readonly string[]; via: 'providerOption' | 'standard' }
export type ImageCapabilities = {
  params: Readonly<Record<string, ParameterSpec>>
  /** Describes the picture's shape in the prompt, for models without a parameter for it. */
  shapeGuidance?: string
  supportsStreaming: boolean
  /** The name under which the client expects its options, if that isn't the kind's name. */
  namespace?: string
}
export type ImageClient = Exclude<ImageModel, string>
export type ImageMaking = { config: AIProviderConfig; fetch: typeof fetch; settings: ClientSettings; workspaceServerURL: string }

const ratios = (...values: string[]): ParameterSpec => ({ values, via: 'standard' })
const option = (...values: string[]): ParameterSpec => ({ values, via: 'providerOption' })
const SHAPES = ['1:1', '3:2', '2:3', '4:3', '3:4', '16:9', '9:16']
export const SHAPE_OPTION = { aspect_ratio: option(...SHAPES) }
export const shapes = (...more: string[]) => ({ aspectRatio: ratios(...SHAPES, ...more) })
export const LOOKS = { background: option('auto', 'opaque', 'transparent'), quality: option('auto', 'low', 'medium', 'high') }
export const SHAPE_IN_WORDS = 'Say in the prompt whether the image is wide, tall or square.'
