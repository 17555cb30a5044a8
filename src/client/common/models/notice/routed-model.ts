import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { readModelURI, type AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { connectionName, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { routeModel } from '@tesselwick/ai-gateway/lib/route-model.ts'
import type { Catalog } from '../../../../../main/providers/catalog.ts'

type Routed = {
  /** The connection through which this computer reaches the model. */
  connectionId?: AIProviderConfigId
  /** The model in that connection's list. */
  entry?: AIGatewayModel
  /** The same model through a connection that may only continue if the person says so. */
  offer?: AIGatewayModel
}

/** Returns the connection and model that a chat's model leads to on this computer. The chat may have been started on another one. */
export function routedModel({ connections, errors, models, routes, waiting }: Catalog, uri: AIGatewayModelURI): Routed {
  const unread = [...waiting, ...errors.map(({ config }) => config.id)]
  const route = routeModel({ connections: connections.filter(({ isOff }) => !isOff), models, routes, unread, uri })
  if (route.kind === 'none') return {}
  if (route.kind === 'ask') return { offer: route.offer }
  return { connectionId: readModelURI(route.uri)?.providerConfigId, entry: models.find((model) => model.uri === route.uri) }
}

/** Returns the name of a connection, also if it is turned off or signed out. */
export function nameOfConnection({ connections, signedOut }: Catalog, id: string): string | undefined {
  const account = signedOut.find((each) => each.id === id)
  return connections.find((each) => each.id === id)?.displayName ?? account?.label ?? (account && connectionName({ type: account.type }))
}
