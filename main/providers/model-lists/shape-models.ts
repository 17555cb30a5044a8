import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { demoteSupersededModels, markReplacedModels } from '@tesselwick/ai-gateway/lib/release-order.ts'
import type { CaptureException } from '@tesselwick/shared/logger.ts'

/** Makes the raw entries of one connection into the list that people choose from. */
export function shapeModels(
  models: readonly AIGatewayModel[],
  given: { captureException: CaptureException; config: AIProviderConfig },
): AIGatewayModel[] {
  return markReplacedModels(demoteSupersededModels(demoteVariantsOfListedModels(representableModels(models, given))))
}

/** The entries whose address leads back to them: no other could be chosen. Ids with slashes of their own are fine. */
export function representableModels(
  models: readonly AIGatewayModel[],
  { captureException, config }: { captureException: CaptureException; config: AIProviderConfig },
): AIGatewayModel[] {
  const addresses = new Set<string>()
  const left: string[] = []
  const kept = models.filter(({ author, canonicalId, providerId, uri }) => {
    const named = readModelURI(uri)
    const isReadable = named?.author === author && named.canonicalId === canonicalId
    if (!isReadable) left.push(providerId)
    const isFirst = !addresses.has(uri)
    addresses.add(uri)
    return isReadable && isFirst
  })
  if (left.length) {
    captureException(new Error('A provider lists models that no model address can name'), {
      providerId: config.type,
      data: { count: left.length, first: left[0] },
    })
  }
  return kept
}

/** The dearer, the faster and the unhurried variants of a listed model are there for those who look for them. */
export function demoteVariantsOfListedModels(models: readonly AIGatewayModel[]): AIGatewayModel[] {
  const ids = new Set<string>(models.map(({ canonicalId }) => canonicalId))
  return models.map((model) => {
    const base = model.canonicalId.replace(/[-:](?:batch|fast|highspeed|pro|ultrafast)$/i, '')
    if (base === model.canonicalId || !ids.has(base)) return model
    return { ...model, tags: model.tags.filter((tag) => tag !== 'recommended') }
  })
}
