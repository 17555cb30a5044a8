import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { modelChangeSincePreviousTurn } from '@tesselwick/workspace/lib/transcript/model-change.ts'
import type { RequestNote } from '../contracts.ts'
import { modelChangeText } from '../notes/texts/running-model.ts'
import { isSaid } from './model-messages.ts'

const KIND = 'model'

/**
 * Tells a model that another one is named above in its place, where no message of the person's does: they ran a reply again on it, or
 * it goes on by itself. `messages` are those since the session was told of everything.
 */
export function modelNote(messages: readonly SessionMessage[], model: AIGatewayModel): RequestNote | undefined {
  let known: SessionMessage | undefined
  for (const message of messages) {
    const { metadata, parts, role } = message
    if (parts.some(({ type }) => type === 'data-modelChange')) known = undefined
    if (role !== 'assistant' || metadata.synthetic) continue
    const isTold = parts.some((part) => part.type === 'data-requestNote' && part.data.kind === KIND) && isSaid(parts)
    if (!known || isTold) known = message
  }
  const change = known && modelChangeSincePreviousTurn({ messages: [known], model })
  return change && { kind: KIND, text: modelChangeText(change) }
}
