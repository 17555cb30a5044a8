/*
 * Turns the catalog of connections and a chat's model into one status: usable, still loading, or
 * unusable with a reason and a suggestion. It first asks routedModel for a way to the model. If
 * that finds no entry, it looks for the reason in a fixed order: a list that is still awaited, an
 * offer from another connection, a provider that failed, and finally a model that is gone. Nothing
 * is kept between calls.
 */
import { AIGatewayModelURI, readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { isAuto, OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { connectionName } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { Catalog } from '../../../../../main/providers/catalog.ts'
import { isSignInAccountType } from '../../providers/connect-providers.ts'
import { modelDisplayName } from './model-display-name.ts'
import type { RemovedModel, ModelStatus } from './model-notice.ts'
import { replacementFor } from './replacement.ts'
import { nameOfConnection, routedModel } from './routed-model.ts'

export type ModelStatusInput = {
  /** Undefined until the first answer. */
  catalog?: Catalog | undefined
  /** The catalog's stream ended without an answer. */
  hasFailed?: boolean
  /** Nothing was sent yet, so another connection has nothing to continue: it is only another choice. */
  isNewChat?: boolean
  /** The chat's model. Null if none is chosen, undefined until that is known. */
  modelURI: AIGatewayModelURI | null | undefined
}

/** Determines the state of a chat's model from the current connections. */
export function readModelStatus({ catalog, hasFailed = false, isNewChat = false, modelURI }: ModelStatusInput): ModelStatus {
  if (!catalog) return { kind: hasFailed ? 'list-failed' : 'loading' }
  if (modelURI === undefined) return { kind: 'loading' }
  const { connections, errors, models, waiting } = catalog
  const asked = modelURI === null ? undefined : readModelURI(modelURI)
  // A URI that can't be read is handled like no choice at all.
  if (!modelURI || !asked) {
    if (models.length) return { kind: 'none-chosen' }
    if (waiting.length) return { kind: 'loading' }
    // A single failure can name its provider. With two or more, no one provider explains the empty
    // list, so the status is the general one.
    const [refused, ...others] = errors
    if (!refused) return { kind: 'no-models' }
    return others.length ? { kind: 'list-failed' } : { ...failureOf(refused), nothingListed: true }
  }

  const { connectionId: reachedBy, entry, offer } = routedModel(catalog, modelURI)
  if (entry) {
    // A newer model counts only if the same connection lists it, because the same successor
    // elsewhere would also mean a change of provider.
    const newer = models.find(
      ({ canonicalId, params }) => canonicalId === entry.replacedBy && params.providerConfigId === entry.params.providerConfigId,
    )
    return newer ? { kind: 'newer', newer } : { kind: 'ready' }
  }

  // If the model has no known route yet, any connection of the same kind may turn out to have it.
  const mayServe = ({ id, type }: { id: string; type?: string }) =>
    reachedBy === undefined ? id === asked.providerConfigId || type === asked.provider : id === reachedBy
  // An id without a connection has no type, so it can match by id alone.
  if (waiting.some((id) => mayServe(connections.find((connection) => connection.id === id) ?? { id }))) return { kind: 'loading' }

  if (offer && !isNewChat) {
    const from = asked.providerConfigId
    const offerName = connections.find(({ id }) => id === offer.params.providerConfigId)?.displayName ?? offer.providerName
    const fromName = nameOfConnection(catalog, from)
    // An offer comes without a connection id, so the reason is looked up for the connection in the
    // chat's own URI.
    const why = whyGone(catalog, asked, undefined)
    return { ...why, ...(fromName && { fromName }), from, kind: 'movable', name: offer.name, nothingListed: false, offer, offerName }
  }

  const source = { canonicalId: asked.canonicalId, providerConfigId: asked.providerConfigId }
  const fix = replacementFor(source, models, models.find(isAuto))
  // The fix can be the same model through another connection, or a different model. The flag lets
  // a notice tell these apart.
  const move = { ...(fix && { fix, fixIsSameModel: fix.canonicalId === asked.canonicalId }), nothingListed: !models.length }
  const failed = errors.find(({ config }) => mayServe(config))
  // This comes before whyGone, because a list that couldn't be read doesn't show that the model
  // was removed.
  if (failed) return { ...failureOf(failed), ...move }
  return { ...move, ...whyGone(catalog, asked, reachedBy), kind: 'gone', name: modelDisplayName(asked.canonicalId), source }
}

const failureOf = ({ config, message, why }: Catalog['errors'][number]) =>
  ({ kind: 'provider-failed', provider: config.displayName, message: why ?? message }) as const

type Asked = NonNullable<ReturnType<typeof readModelURI>>

function whyGone(
  { connections, signedOut }: Catalog,
  asked: Asked,
  reachedBy: string | undefined,
): Omit<RemovedModel, 'kind' | 'name' | 'nothingListed'> {
  const own = connections.find(({ id }) => id === (reachedBy ?? asked.providerConfigId))
  // Off is checked first: a connection that is turned off still exists and would otherwise be
  // reported as having dropped the model.
  if (own?.isOff) return { reason: 'off', disabledId: own.id, provider: own.displayName }
  if (own) return { reason: 'dropped', provider: own.displayName }

  const ended = signedOut.filter(({ type }) => type === asked.provider)
  // Prefers the exact account that the chat used, then the first signed-out one of the same
  // provider. If there is neither, the reason is "disconnected".
  const lost = ended.find(({ id }) => id === asked.providerConfigId) ?? ended.at(0)
  return {
    reason: lost ? 'signed-out' : 'disconnected',
    provider: connectionName({ type: asked.provider }),
    isOurs: asked.provider === OUR_MODELS.providerType,
    ...(isSignInAccountType(asked.provider) && { account: asked.provider, ...(lost?.id && { accountId: lost.id }) }),
  }
}
