import { joint } from '@tesselwick/shared/joint.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'

/**
 * What the agents know about chats that isn't in the records. In a process without agents, none is working. Each change is published as
 * `record.changed` with kind `agent`.
 */
export type ChatAgents = {
  /** Whether a turn is running in the chat or its tasks, or in one session if `sessionId` is given. */
  isWorking: (chatId: ChatId, sessionId?: SessionId) => boolean
  /** Whether the agent is about to continue on its own, such as with news from a task. */
  hasWakeOnItsWay: (chatId: ChatId) => boolean
}

export const chatAgents = joint<ChatAgents>('chatAgents', { isWorking: () => false, hasWakeOnItsWay: () => false })
