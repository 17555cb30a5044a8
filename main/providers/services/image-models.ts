import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { providerAdapterOf } from '../adapters/adapters.ts'
import type { ImageClient } from '../adapters/provider-adapter.ts'
import { adapterSettings } from '../clients/client-settings.ts'
import { fetchPictures } from './fetch-pictures.ts'

/** The kind "image" distinguishes the model from those that can run a chat. */
export type ResolvedImageModel = { config: AIProviderConfig; kind: 'image'; model: ImageClient }
type Asked = { config: AIProviderConfig; workspaceServerURL: string }

/** Creates a connection's image model. It has no provider's key: the proxy adds it to the requests. */
export async function getAISDKImageModel({
  config,
  workspaceServerURL,
}: Asked): Promise<Result<ResolvedImageModel, InstanceType<typeof TypedError.NotFound>>> {
  const { images } = providerAdapterOf(config)
  if (!images) return fail(new TypedError.NotFound(`Unhandled provider type: ${JSON.stringify(config.type)}`))
  const fetch = fetchPictures(adapterSettings(config, workspaceServerURL).baseURL)
  const settings = adapterSettings(config, workspaceServerURL, fetch)
  return ok({ config, kind: 'image', model: await images.model({ config, fetch, settings, workspaceServerURL }) })
}
