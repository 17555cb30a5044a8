import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { isLocalServer } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { publisher } from '../../base/publisher.ts'

/** Whether the model runs on a server on the person's own computer, which handles one request at a time. */
export const answersOneAtATime = ({ params }: AIGatewayModel): boolean => isLocalServer(params.provider as AIProviderType)

/**
 * Runs a request that the app makes on its own only while the session is at rest. Once the session works again, aborts the request and
 * returns nothing, so that the person's message doesn't have to wait.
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
