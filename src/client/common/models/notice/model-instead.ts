import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { Catalog } from '../../../../../main/providers/catalog.ts'
import { readModelStatus } from './model-status.ts'

/**
 * Returns a replacement for a model that failed because it is gone for good, so that trying again wouldn't help. If its account is only
 * signed out, or its connection turned off, the person can get the model back instead.
 */
export function modelInstead(catalog: Catalog | undefined, asked: string | undefined): AIGatewayModel | undefined {
  const { data: modelURI } = AIGatewayModelURI.Schema.safeParse(asked)
  if (!catalog || !modelURI) return undefined
  const status = readModelStatus({ catalog, modelURI })
  return status.kind === 'gone' && (status.reason === 'dropped' || status.reason === 'disconnected') ? status.fix : undefined
}
