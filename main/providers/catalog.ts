import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { captureFor } from '../base/capture-exception.ts'
import { distinct, liveRead, type Subscribe } from '../base/live-read.ts'
import { publisher } from '../base/publisher.ts'
import { getAIProviderConfigs } from './configurations/configurations.ts'
import { connectionsReadable } from './configurations/provider-configs-store.ts'
import { fetchModelResultsForProviders, type FailedModelList } from './fetch-model.ts'
import { diskModelCache } from './model-lists/model-cache.ts'

/** The models of every connection in use, in the connections' order, and the lists that could not be read. */
export type Catalog = { errors: FailedModelList[]; models: AIGatewayModel[] }

export const onProviderConfigUpdate: Subscribe = (onChange) => publisher.subscribe('provider-config.updated', onChange)

/** The catalog now and after every change of the connections. What was listed before is there at once: a provider may take long. */
export async function* liveCatalog(signal?: AbortSignal): AsyncGenerator<Catalog, void, void> {
  yield* distinct(catalogs(signal))
}

async function* catalogs(signal?: AbortSignal) {
  await connectionsReadable()
  const known = knownCatalog()
  if (known) yield known
  yield* liveRead({ changes: [onProviderConfigUpdate], read: readCatalog, signal })
}

function knownCatalog(): Catalog | undefined {
  const lists = getAIProviderConfigs().map(({ cacheIdentifier }) => diskModelCache.read(cacheIdentifier))
  // A connection without a list never had a model that a chat could have taken. With none at all, every model would look gone.
  const isKnown = !lists.length || lists.some((list) => list)
  return isKnown ? { errors: [], models: lists.flatMap((list) => list ?? []) } : undefined
}

/** Asks every connection in use for its models. */
export async function readCatalog(): Promise<Catalog> {
  const context = { captureException: captureFor('ai-gateway'), modelCache: diskModelCache }
  const lists = await fetchModelResultsForProviders(getAIProviderConfigs(), context)
  return {
    errors: lists.flatMap((list) => (list.ok ? [] : [list.error])),
    models: lists.flatMap((list) => (list.ok ? list.value : [])),
  }
}
