import { createGoogle } from '@ai-sdk/google'
import { createOpenAI } from '@ai-sdk/openai'
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import { createXai } from '@ai-sdk/xai'
import { createGateway, type ImageModel } from 'ai'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { adapterSettings, type AdapterSettings } from '../clients/adapters.ts'
import { createOpenRouterSDK } from '../clients/openrouter.ts'
import { fetchPictures } from './fetch-pictures.ts'
import { createFireworksImageModel } from './fireworks-images.ts'

const GEMINI_IMAGE_MODEL_ID = 'gemini-3.1-flash-image-preview'
const FLARE_IMAGE_MODEL_ID = 'gpt-image-2.6-flare'
/** The same model as gateways of many makers name it. */
const QUALIFIED_FLARE_IMAGE_MODEL_ID = `openai/${FLARE_IMAGE_MODEL_ID}`

type Client = Exclude<ImageModel, string>
/** The model has the kind "image", which tells it from those that a chat can run on. */
export type ResolvedImageModel = { config: AIProviderConfig; kind: 'image'; model: Client }
type Asked = { config: AIProviderConfig; workspaceServerURL: string }

/** The image model of a connection. It holds no key of a provider: the proxy puts it on its requests. */
export function getAISDKImageModel({
  config,
  workspaceServerURL,
}: Asked): Result<ResolvedImageModel, InstanceType<typeof TypedError.NotFound>> {
  const { baseURL } = adapterSettings(config, workspaceServerURL)
  const make = IMAGE_MODELS[config.type]
  if (!make) return fail(new TypedError.NotFound(`Unhandled provider type: ${JSON.stringify(config.type)}`))
  const fetch = fetchPictures(baseURL)
  return ok({
    config,
    kind: 'image',
    model: make({ config, fetch, settings: adapterSettings(config, workspaceServerURL, fetch), workspaceServerURL }),
  })
}

type Making = Asked & { fetch: typeof fetch; settings: AdapterSettings }
const openRouterShaped =
  (modelId: string) =>
  ({ config, fetch, workspaceServerURL }: Making): Client =>
    createOpenRouterSDK(config, workspaceServerURL, fetch).imageModel(modelId)
const openAICompatible =
  (modelId: string) =>
  ({ config, settings }: Making): Client =>
    createOpenAICompatible({ ...settings, name: config.type }).imageModel(modelId)
const grokImages = ({ settings }: Making): Client => createXai(settings).image('grok-imagine-image')

const IMAGE_MODELS: Partial<Record<AIProviderType, (making: Making) => Client>> = {
  [OUR_MODELS.providerType]: openRouterShaped(OUR_MODELS.image.id),
  deepinfra: openAICompatible('black-forest-labs/FLUX-1-schnell'),
  fireworks: ({ settings }) => createFireworksImageModel('accounts/fireworks/models/flux-1-schnell-fp8', settings),
  google: ({ settings }) => createGoogle(settings).image(GEMINI_IMAGE_MODEL_ID),
  'grok-account': grokImages,
  openai: ({ settings }) => createOpenAI(settings).image(FLARE_IMAGE_MODEL_ID),
  openrouter: openRouterShaped(QUALIFIED_FLARE_IMAGE_MODEL_ID),
  together: openAICompatible('black-forest-labs/FLUX.1-schnell'),
  vercel: ({ settings }) => createGateway(settings).imageModel(QUALIFIED_FLARE_IMAGE_MODEL_ID),
  'x-ai': grokImages,
}
