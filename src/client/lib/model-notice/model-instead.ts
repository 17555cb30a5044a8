import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { Catalog } from '../../../../main/providers/catalog.ts'
import { readModelStatus } from './model-status.ts'

/**
 * The model that takes the place of one that a reply failed with, where that is gone for good: asked again, it would fail again. One whose
 * account is signed out or whose connection is off comes back by a press of its own.
 */
export function modelInstead(catalog: Catalog | undefined, asked: string | undefined): AIGatewayModel | undefined {
  const { data: modelURI } = AIGatewayModelURI.Schema.safeParse(asked)
  if (!catalog || !modelURI) return undefined
  const status = readModelStatus({ catalog, modelURI })
  return status.kind === 'gone' && (status.reason === 'dropped' || status.reason === 'disconnected') ? status.fix : undefined
}
