import { joint } from '@tesselwick/shared/joint.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'

/**
 * What the chats' records cannot tell of the agents. In a process that runs none, none is at work. Each change of an answer is told as
 * `record.changed` of kind `agent`.
 */
export type ChatAgents = {
  /** Whether the chat, its tasks included, or only the session given has a turn at work. */
  isWorking: (chatId: ChatId, sessionId?: SessionId) => boolean
  /** Whether the agent is about to go on by itself, with news of a task, say. */
  hasWakeOnItsWay: (chatId: ChatId) => boolean
}

export const chatAgents = joint<ChatAgents>('chatAgents', { isWorking: () => false, hasWakeOnItsWay: () => false })
