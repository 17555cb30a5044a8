import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { isLocalServer } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { publisher } from '../../base/publisher.ts'

/** A server on the person's own computer makes one request wait for the other. */
export const answersOneAtATime = ({ params }: AIGatewayModel): boolean => isLocalServer(params.provider as AIProviderType)

/**
 * What the app asks by itself gives way there to what the person asks next: it is given up once the session is at work again, and
 * answers nothing then.
 */
export async function whileAtRest<Answer>(
  { chatId, sessionId }: OfSession,
  ask: (atRest: AbortSignal) => Promise<Answer>,
): Promise<Answer | undefined> {
  const atWork = new AbortController()
  const look = () => {
    if (chatAgents().isWorking(chatId, sessionId)) atWork.abort()
  }
  const stop = publisher.subscribe('record.changed', ({ id, kind }) => {
    if (id === chatId && kind === 'agent') look()
  })
  try {
    look()
    const answer = await ask(atWork.signal)
    return atWork.signal.aborted ? undefined : answer
  } catch (error) {
    if (!atWork.signal.aborted) throw error
    return undefined
  } finally {
    stop()
  }
}
