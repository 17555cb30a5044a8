import type { AIGatewayModel } from './model.ts'
import { AIGatewayModelURI, readModelURI } from './model-uri.ts'
import type { AIProviderConfig, AIProviderConfigId } from './provider-config.ts'
import { readModelRelease, type ModelRelease } from './release-order.ts'

/** A connection on this computer. Lists of them are in the order in which they were added. */
export type ModelConnection = Pick<AIProviderConfig, 'id' | 'type'>
/**
 * Maps a connection that can't be used here to those that the person lets continue its chats, the latest answer first. A chat is as
 * confidential as the company that the person chose for it, so no other connection ever takes over by itself.
 */
export type ModelRoutes = Readonly<Record<string, readonly AIProviderConfigId[]>>

type ModelRoute =
  /** This computer has the very connection that the address names. */
  | { kind: 'exact'; uri: AIGatewayModelURI }
  /** The person lets this connection continue. */
  | { kind: 'allowed'; uri: AIGatewayModelURI }
  /** Another connection of the same kind has the model: ask the person whether it may continue. */
  | { kind: 'ask'; offer: AIGatewayModel }
  | { kind: 'none' }

/**
 * Finds the address by which this computer reaches a chat's model, never switching to another type of provider. Windows and the main
 * process call it with the same inputs, so they always agree.
 */
export function routeModel({
  connections,
  models,
  routes,
  unread,
  uri,
}: {
  connections: readonly ModelConnection[]
  models: readonly AIGatewayModel[]
  routes: ModelRoutes
  /** The connections whose lists couldn't be read yet. They may have the model although `models` doesn't say so. */
  unread: readonly AIProviderConfigId[]
  uri: AIGatewayModelURI
}): ModelRoute {
  const asked = readModelURI(uri)
  if (!asked) return { kind: 'none' }
  if (connections.some(({ id }) => id === asked.providerConfigId)) return { kind: 'exact', uri }

  const { author, canonicalId, provider } = asked
  const sameKind = connections.filter(({ type }) => type === provider)
  const offerOf = (id: AIProviderConfigId) =>
    models.find((model) => model.params.providerConfigId === id && model.canonicalId === canonicalId)

  const allowed = (Object.hasOwn(routes, asked.providerConfigId) ? routes[asked.providerConfigId] : []).find(
    (id) => sameKind.some((connection) => connection.id === id) && (offerOf(id) ?? unread.includes(id)),
  )
  if (allowed) {
    const params = { provider, providerConfigId: allowed }
    return { kind: 'allowed', uri: offerOf(allowed)?.uri ?? AIGatewayModelURI.fromModel({ author, canonicalId, params }) }
  }
  const offers = sameKind.flatMap(({ id }) => offerOf(id) ?? [])
  const offer = offers.find(({ restricted }) => !restricted) ?? offers.at(0)
  return offer ? { kind: 'ask', offer } : { kind: 'none' }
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
