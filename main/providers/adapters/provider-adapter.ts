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
 * In what a kind of provider differs from one that speaks as OpenAI's chat completions do, as far as its row can't say it as data.
 * The windows' first lists wait for these modules: what the model library has for a provider is loaded when a client is made.
 */
export type ProviderAdapter = {
  readModels?: ModelListReader
  /** Asks for something that only a working key gets, where that is not the list of models in OpenAI's shape. */
  tryKey?: (config: AIProviderConfig) => ListAnswer
  /** Where an answer alone doesn't tell whether the key works. */
  verifyKey?: (config: AIProviderConfig) => Promise<Result<true, FailedCheck>>
  /** What the model library has for it. */
  library?: ProviderInfo
  /** Makes the clients of its models, where that alone doesn't do. */
  makeClients?: (config: AIProviderConfig, workspaceServerURL: string, options: ClientOptions) => Promise<ClientMaker>
  /** How much a model is to think, in the words of its clients, by the names that these give their provider. */
  dialects?: Readonly<Record<string, Dialect>>
  search?: WebSearch
  images?: ImageCapabilities & {
    /** The most pictures to work from that it takes. */
    mostSources?: number
    model: (making: ImageMaking) => Promise<ImageClient>
  }
}

export type ProviderInfo = {
  /** The package that drives this kind. */
  package: string
  /** The names under which programs find such a provider's key and address. */
  envVars: { apiKey: string; baseURL: string }
  create: (settings: ClientSettings, type: AIProviderType) => Promise<{ languageModel(modelId: string): ModelClient }>
}
export const envVarsOf = (prefix: string): ProviderInfo['envVars'] => ({ apiKey: `${prefix}_API_KEY`, baseURL: `${prefix}_BASE_URL` })

/** How much one search may look through. */
export type SearchLimits = { searches: number; results: number }
type WebSearch = {
  /** The tools with which its models search. The provider runs them itself. */
  tools: (limits: SearchLimits) => Promise<object>
  /** The model for it where the connection's models were not listed yet. */
  unlisted?: string
  /** Its own choice of a model. */
  modelOf?: (config: AIProviderConfig, modelCache: ModelCache) => string
  /** Where the search comes with the request, whatever the model. */
  client?: (asked: { config: AIProviderConfig; id: string; limits: SearchLimits; workspaceServerURL: string }) => Promise<ModelClient>
}

/** `standard`: the model library's own parameter. `providerOption`: goes with the provider's options, under its own name. */
type ParameterSpec = { values: readonly string[]; via: 'providerOption' | 'standard' }
export type ImageCapabilities = {
  params: Readonly<Record<string, ParameterSpec>>
  /** How the model is told the picture's shape where no parameter does. */
  shapeGuidance?: string
  supportsStreaming: boolean
  /** The name under which the client looks for its own options, where that is not the kind's. */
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
