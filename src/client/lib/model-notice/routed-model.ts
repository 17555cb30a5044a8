import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { readModelURI, type AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { routeModel } from '@tesselwick/ai-gateway/lib/route-model.ts'
import type { Catalog } from '../../../../main/providers/catalog.ts'

type Routed = {
  /** The connection that this computer reaches the model by. */
  connectionId?: AIProviderConfigId
  /** The model as that connection lists it. */
  entry?: AIGatewayModel
}

/** Where a chat's model leads on this computer, which may not be where the chat was begun. */
export function routedModel({ connections, models, routes }: Catalog, uri: AIGatewayModelURI): Routed {
  const route = routeModel({ connections: connections.filter(({ isOff }) => !isOff), models, routes, uri })
  if (route.kind === 'none') return {}
  return { connectionId: readModelURI(route.uri)?.providerConfigId, entry: models.find((model) => model.uri === route.uri) }
}
