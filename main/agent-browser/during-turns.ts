import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import type { GateAnswer } from '../agent-tools/capabilities/capability.ts'
import { BROWSER_ANSWERS_IN_TURNS } from '../agent-tools/bash-call/bash-services.ts'
import { isLeftProgramsCall, onlyLeftProgramsWork } from '../agent/session/left-programs-work.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import type { CallContext, CallScope } from '../shell/contracts.ts'

// A program that an agent has left running goes on after the turn, when the pages beside the chat are the person's. So the browser answers
// an agent's programs only while the chat or one of its tasks is in a turn. A turn that such a program has begun itself, by giving work to a
// task, doesn't count for it. This is asked as a call begins: what has begun ends normally.

/** Whether a turn is running for which the session's browser works. */
export const isInTurn = ({ chatId, sessionId }: OfSession): boolean =>
  chatAgents().isWorking(chatId) && (!onlyLeftProgramsWork(chatId) || chatAgents().isWorking(chatId, sessionId))

/** Calls without a message part come from the developer's own shell. */
export const isAfterTurn = ({ chatId, partId, sessionId }: Pick<CallScope, 'chatId' | 'partId' | 'sessionId'>): boolean =>
  partId !== undefined && (!isInTurn({ chatId, sessionId }) || (isLeftProgramsCall() && onlyLeftProgramsWork(chatId)))

/** The gate of every capability that reads pages or acts in them. */
export const duringTurns = ({ asker }: Pick<CallContext, 'asker'>): GateAnswer =>
  isAfterTurn(asker) ? { kind: 'refused', message: BROWSER_ANSWERS_IN_TURNS } : { kind: 'allowed' }
