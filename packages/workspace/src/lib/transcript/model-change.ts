import { UNKNOWN_MODEL_ID } from '@tesselwick/ai-gateway/lib/model-name.ts'
import type { DataParts } from '../session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '../session-message/message.ts'

/** The model that is about to be asked, as the catalogue has it. */
type AskedModel = {
  canonicalId: string
  params: { provider: string }
  contextLength?: number
  name?: string
  providerName?: string
}

/**
 * The move to another model that a session makes with its next request, or nothing. Names and lengths are
 * written down now: looked up later, an id may stand for another model, or for none.
 */
export function modelChangeSincePreviousTurn({
  messages,
  model,
}: {
  messages: readonly SessionMessage[]
  model: AskedModel
}): DataParts['modelChange'] | undefined {
  // A reply records its model before its request goes out, so one that failed names what it asked as well. What the app
  // itself wrote in the agent's place asked none.
  const asked = messages.findLast(({ metadata, role }) => role === 'assistant' && !metadata.synthetic)?.metadata
  if (!asked) return undefined
  const recorded = asked.aiGatewayModel
  const provider = asked.providerAsked ?? recorded?.params?.provider ?? asked.providerId
  const isSame = recorded
    ? recorded.canonicalId === model.canonicalId && recorded.params?.provider === model.params.provider
    : asked.modelId === model.canonicalId
  const modelId = asked.modelId ?? recorded?.canonicalId
  if (isSame || modelId === undefined || modelId === UNKNOWN_MODEL_ID) return undefined
  const side = ({ contextLength, name, providerName }: Partial<AskedModel> = {}) => ({
    ...(contextLength === undefined ? {} : { contextLength }),
    ...(name === undefined ? {} : { name }),
    ...(providerName === undefined ? {} : { providerName }),
  })
  return {
    from: { modelId, ...side(recorded), ...(provider === undefined ? {} : { provider }) },
    to: { modelId: model.canonicalId, provider: model.params.provider, ...side(model) },
  }
}
