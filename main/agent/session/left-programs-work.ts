import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { currentCall } from '../../base/turns/call-context.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { runningJournals } from '../../shell/changes/journal.ts'
import { sessionsAtWork } from './running-workspace.ts'

// A program that an agent has left running can give work to tasks, such as a loop that hands over what it finds. Their turns are like any others,
// except that they don't open to such programs what is open only during a turn.

/** Sessions whose turn was begun by such a program. */
const begun = new Set<string>()

/** Whether the code runs for a program that has outlasted its turn. */
export function isLeftProgramsCall(): boolean {
  const journal = currentCall().changes?.journal
  return journal !== undefined && !runningJournals().includes(journal)
}

/** Call when a session is given work, as a part of the call that does so, if any. */
export function noteWorkGiven({ chatId, sessionId }: OfSession, isByLeftProgram = isLeftProgramsCall()): void {
  if (!isByLeftProgram) begun.delete(sessionId)
  else if (!chatAgents().isWorking(chatId, sessionId)) begun.add(sessionId)
}

/** Call before the chat goes on with the news of a task. */
export function noteNewsFrom({ chatId, sessionId }: OfSession): void {
  const own = sessionOfChat(chatId)
  if (own) noteWorkGiven({ chatId, sessionId: own }, begun.has(sessionId))
}

/** Whether all turns that are running in the chat were begun by programs that had been left running. */
export const onlyLeftProgramsWork = (chatId: ChatId): boolean => {
  const working = sessionsAtWork(chatId)
  return working.length > 0 && working.every((sessionId) => begun.has(sessionId))
}
