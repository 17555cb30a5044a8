import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { publisher } from '../../base/publisher.ts'
import type { OfSession } from '../contracts.ts'

/**
 * A server on the person's own computer answers one request after the other: what the app asks by itself gives way to what they ask
 * next. Answers nothing then.
 */
export async function whileAtRest<Answer>(
  { chatId, sessionId }: OfSession,
  ask: (atRest: AbortSignal) => Promise<Answer>,
): Promise<Answer | undefined> {
  const atWork = new AbortController()
  const look = () => {
    if (chatAgents.isWorking(chatId, sessionId)) atWork.abort()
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
