import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'

/**
 * What the chats' records cannot tell of the agents. The process that runs them hands it in before it
 * starts any; until then none is at work. Each change of an answer is told as `record.changed` of kind `agent`.
 */
export type ChatAgents = {
  /** Whether the chat, its tasks included, or only the session given has a turn at work. */
  isWorking: (chatId: ChatId, sessionId?: SessionId) => boolean
  /** Whether the agent is about to go on by itself, with news of a task, say. */
  hasWakeOnItsWay: (chatId: ChatId) => boolean
}

export const chatAgents: ChatAgents = { isWorking: () => false, hasWakeOnItsWay: () => false }

export function installChatAgents(given: Partial<ChatAgents>): void {
  Object.assign(chatAgents, given)
}
