import type { AIGatewayModel } from './model.ts'
import { AIGatewayModelURI, readModelURI } from './model-uri.ts'
import type { AIProviderConfig, AIProviderConfigId } from './provider-config.ts'
import type { AIProviderType } from './provider-type.ts'
import { readModelRelease, type ModelRelease } from './release-order.ts'

/** A connection on this computer. Lists of them are in the order in which they were added. */
export type ModelConnection = Pick<AIProviderConfig, 'id' | 'type'>
/** Maps a route key to the connection by which this computer reaches the model. */
export type ModelRoutes = Readonly<Record<string, AIProviderConfigId>>

type ModelRoute =
  /** This computer has the very connection that the address names. */
  | { kind: 'exact'; uri: AIGatewayModelURI }
  | { kind: 'remembered'; uri: AIGatewayModelURI }
  /** The first connection of the same kind that lists the model; the caller remembers it under `key`. */
  | { kind: 'found'; key: string; providerConfigId: AIProviderConfigId; uri: AIGatewayModelURI }
  | { kind: 'none' }

export const routeKeyOf = (provider: AIProviderType, canonicalId: string) => `${provider}/${canonicalId}`

/**
 * Finds the address by which this computer reaches a chat's model, never switching to another type of provider. Windows and the main
 * process call it with the same inputs, so they always agree. `models` is read only if this computer has neither the address's own
 * connection nor a remembered one.
 */
export function routeModel({
  connections,
  models,
  routes,
  uri,
}: {
  connections: readonly ModelConnection[]
  models: readonly AIGatewayModel[]
  routes: ModelRoutes
  uri: AIGatewayModelURI
}): ModelRoute {
  const asked = readModelURI(uri)
  if (!asked) return { kind: 'none' }
  if (connections.some(({ id }) => id === asked.providerConfigId)) return { kind: 'exact', uri }

  const { author, canonicalId, provider } = asked
  const sameKind = connections.filter(({ type }) => type === provider)
  const offerOf = ({ id }: ModelConnection) =>
    models.find((model) => model.params.providerConfigId === id && model.canonicalId === canonicalId)
  const key = routeKeyOf(provider, canonicalId)

  const remembered = sameKind.find(({ id }) => id === routes[key])
  if (remembered) {
    const params = { provider, providerConfigId: remembered.id }
    return { kind: 'remembered', uri: offerOf(remembered)?.uri ?? AIGatewayModelURI.fromModel({ author, canonicalId, params }) }
  }
  const offers = sameKind.map(offerOf).filter((offer) => offer !== undefined)
  const found = offers.find(({ restricted }) => !restricted) ?? offers.at(0)
  return found ? { kind: 'found', key, providerConfigId: found.params.providerConfigId, uri: found.uri } : { kind: 'none' }
}

/** The replacement for a person's model that is no longer available: the latest of its line with no more qualifiers than it had. */
export function findReplacement(canonicalId: string, candidates: readonly AIGatewayModel[]): AIGatewayModel | undefined {
  const gone = readModelRelease(canonicalId)
  if (!gone) return undefined
  let best: { model: AIGatewayModel; release: ModelRelease } | undefined
  for (const model of candidates) {
    const release = model.restricted || model.canonicalId === canonicalId ? undefined : readModelRelease(model.canonicalId)
    if (!release || release.series !== gone.series || release.qualifierCount > gone.qualifierCount) continue
    if (release.version < gone.version) continue
    if (!best || release.version > best.release.version) best = { model, release }
  }
  return best?.model
}
