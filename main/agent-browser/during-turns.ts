import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import type { GateAnswer } from '../agent-tools/capabilities/capability.ts'
import { BROWSER_ANSWERS_IN_TURNS } from '../agent-tools/bash-call/bash-services.ts'
import type { CallContext, CallScope } from '../shell/contracts.ts'

// A program that an agent has left running goes on after the turn, when the pages beside the chat are the person's. So the browser answers
// an agent's programs only while the chat or one of its tasks is in a turn. This is asked as a call begins: what has begun ends normally.

/** Calls without a message part come from the developer's own shell. */
export const isAfterTurn = ({ chatId, partId }: Pick<CallScope, 'chatId' | 'partId'>): boolean =>
  partId !== undefined && !chatAgents().isWorking(chatId)

/** The gate of every capability that reads pages or acts in them. */
export const duringTurns = ({ asker }: Pick<CallContext, 'asker'>): GateAnswer =>
  isAfterTurn(asker) ? { kind: 'refused', message: BROWSER_ANSWERS_IN_TURNS } : { kind: 'allowed' }
