/*
 * Decides how a chat's model stands by a chain of checks in which the first match wins: data still
 * absent, no model chosen, model listed, its connection failed, another connection able to route
 * it, and finally gone. The later outcomes carry a suggested move for `noticeFor` to turn into
 * buttons.
 */
import { AIGatewayModelURI, modelNameFromURI, readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { connectionName, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { routeModel } from '@tesselwick/ai-gateway/lib/route-model.ts'
import type { Catalog } from '../../../../../main/providers/catalog.ts'
import type { ShownProviderConfig } from '../../../../../main/providers/procedures.ts'
import type { ModelStatus } from './model-notice.ts'
import { isAuto, replacementFor } from './replacement.ts'

type Known = {
  /** Absent until they are known. */
  catalog?: Catalog
  disabled?: readonly AIProviderConfigId[]
  providers?: readonly ShownProviderConfig[]
  modelURI?: AIGatewayModelURI
}

/** How the model that a chat is on stands with the connections that there are. */
export function modelStatusOf({ catalog, disabled, modelURI, providers }: Known): ModelStatus {
  // Empty arrays pass; only absent values count as loading.
  if (!catalog || !disabled || !providers) return { kind: 'loading' }
  const { errors, models } = catalog
  if (!modelURI) return { kind: models.length || errors.length ? 'none-chosen' : 'no-models' }
  const asked = readModelURI(modelURI)
  // A URI that cannot be read also counts as ready, so no notice is made for it.
  if (!asked || models.some(({ uri }) => uri === modelURI)) return { kind: 'ready' }

  const fix = replacementFor(asked, models, models.find(isAuto))
  // With no `fix`, the comparison is against undefined and gives false.
  const move = { fix, fixIsSameModel: fix?.canonicalId === asked.canonicalId, nothingListed: models.length === 0 }
  const failed = errors.find(({ config }) => config.id === asked.providerConfigId)
  if (failed) return { kind: 'provider-failed', provider: failed.config.displayName, message: failed.why ?? failed.message, ...move }

  const own = providers.find(({ id }) => id === asked.providerConfigId)
  const isOff = disabled.includes(asked.providerConfigId)
  // Routing is tried only when the model's own connection is gone. One that still exists but no
  // longer lists the model is `dropped`, even if another connection offers it.
  const inUse = providers.filter(({ id }) => !disabled.includes(id))
  // Another connection of the kind serves it without being asked to.
  if (!own && routeModel({ connections: inUse, models, routes: {}, uri: modelURI }).kind !== 'none') return { kind: 'ready' }
  // A disabled id without a config still reads `off`, but gets no `disabledId`, so no enable
  // button is offered.
  return {
    kind: 'gone',
    name: modelNameFromURI(modelURI) ?? asked.canonicalId,
    provider: own && connectionName(own),
    reason: isOff ? 'off' : own ? 'dropped' : 'disconnected',
    disabledId: isOff && own ? own.id : undefined,
    ...move,
  }
}
