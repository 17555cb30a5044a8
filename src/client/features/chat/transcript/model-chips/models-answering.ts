import { namesSameModel, UNKNOWN_MODEL_ID } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { isAuto } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { RecordedModel } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { modelDisplayName } from '../../../../common/models/notice/model-display-name.ts'

/** How one requested model answered over a run of replies. */
export type ModelUsage = {
  /** The model answered as requested, a router chose other models, or the provider served another one in its place. */
  kind: 'ordinary' | 'routed' | 'substituted'
  modelId: string
  provider?: string
  requested?: RecordedModel
  served: { model?: RecordedModel; providerId: string }[]
}
type Reply = Pick<TranscriptMessage, 'metadata'>

const askedModelOf = ({ metadata }: Reply) => metadata.aiGatewayModel?.uri ?? metadata.modelId
const asksAModel = ({ metadata: { modelId, synthetic } }: Reply) => modelId !== undefined && modelId !== UNKNOWN_MODEL_ID && !synthetic

/** The models that some replies requested, each with the models that actually answered. */
export function modelsAnswering(messages: readonly Reply[]): ModelUsage[] {
  const usages = new Map<string, ModelUsage>()
  for (const message of messages) {
    const { aiGatewayModel, aiGatewayModelServed, modelId, modelIdServed, providerAsked } = message.metadata
    const key = askedModelOf(message)
    if (!asksAModel(message) || modelId === undefined || key === undefined) continue
    const usage: ModelUsage = usages.get(key) ?? {
      kind: 'ordinary',
      modelId,
      provider: aiGatewayModel?.params?.provider ?? providerAsked,
      requested: aiGatewayModel,
      served: [],
    }
    usages.set(key, usage)
    if (modelIdServed === undefined || namesSameModel(modelId, modelIdServed)) continue
    if (!usage.served.some(({ providerId }) => providerId === modelIdServed))
      usage.served.push({ model: aiGatewayModelServed, providerId: modelIdServed })
    if (usage.requested) usage.kind = isAuto(usage.requested) ? 'routed' : 'substituted'
  }
  return [...usages].toSorted(([a], [b]) => a.localeCompare(b)).map(([, usage]) => usage)
}

/** The usage of the first or last model requested in a run of replies, over all replies that requested it. */
export function runUsage(replies: readonly Reply[], which: 'first' | 'last'): ModelUsage | undefined {
  const counted = replies.filter(asksAModel)
  const picked = which === 'first' ? counted.at(0) : counted.at(-1)
  return picked && modelsAnswering(counted.filter((reply) => askedModelOf(reply) === askedModelOf(picked))).at(0)
}

/** The short name for a usage. If another model answered, its name is used. */
export function usageName({ kind, modelId, requested, served }: ModelUsage): string {
  const [substitute] = kind === 'substituted' ? served : []
  if (substitute) return modelDisplayName(substitute.providerId, substitute.model?.name)
  if (requested && isAuto(requested)) return 'Auto'
  return modelDisplayName(modelId, requested?.name)
}
