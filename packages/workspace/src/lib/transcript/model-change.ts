import { UNKNOWN_MODEL_ID } from '@tesselwick/ai-gateway/lib/model-name.ts'
import type { DataParts } from '../session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '../session-message/message.ts'

/** The catalogue's entry of the model for the next request. */
type AskedModel = {
  canonicalId: string
  params: { provider: string }
  contextLength?: number
  name?: string
  providerName?: string
}

/**
 * Describes the change if a session's next request goes to a different model than the last. Names and context lengths are saved, because an
 * id may later stand for another model or for none.
 */
export function modelChangeSincePreviousTurn({
  messages,
  model,
}: {
  messages: readonly SessionMessage[]
  model: AskedModel
}): DataParts['modelChange'] | undefined {
  // Failed replies count too, because the model is recorded before the request is sent. Messages that the app wrote itself don't.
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
