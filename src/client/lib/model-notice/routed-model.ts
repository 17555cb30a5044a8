import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { readModelURI, type AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { routeModel } from '@tesselwick/ai-gateway/lib/route-model.ts'
import type { Catalog } from '../../../../main/providers/catalog.ts'

type Routed = {
  /** The connection through which this computer reaches the model. */
  connectionId?: AIProviderConfigId
  /** The model in that connection's list. */
  entry?: AIGatewayModel
}

/** Returns the connection and model that a chat's model leads to on this computer. The chat may have been started on another one. */
export function routedModel({ connections, models, routes }: Catalog, uri: AIGatewayModelURI): Routed {
  const route = routeModel({ connections: connections.filter(({ isOff }) => !isOff), models, routes, uri })
  if (route.kind === 'none') return {}
  return { connectionId: readModelURI(route.uri)?.providerConfigId, entry: models.find((model) => model.uri === route.uri) }
}
