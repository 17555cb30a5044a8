import { setTimeout as pause } from 'node:timers/promises'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import type { GateAnswer } from '../agent-tools/capabilities/capability.ts'
import { BROWSER_ANSWERS_IN_TURNS } from '../agent-tools/bash-call/bash-services.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { beganAt, journalOf } from '../shell/changes/journal.ts'
import type { CallContext, CallScope } from '../shell/contracts.ts'
import { isTurnOfLeftProgram, jobOfCall, takenOverBy, turnOfCall } from '../shell/processes/left/turn-of-call.ts'

// A program that an agent has left running goes on after the turn, when the pages beside the chat are the person's. So the browser answers it
// during the turn that started it, and in a later one only once an agent has taken it back with `fg`.

type Asker = Pick<CallScope, 'chatId' | 'partId' | 'sessionId'>

const isWorking = ({ chatId, sessionId }: OfSession) => chatAgents().isWorking(chatId, sessionId) && !isTurnOfLeftProgram(sessionId)

/** Whether a session's pages are open to its programs: in its own turns, and in those of tasks that have taken over a command of its. */
export const isInTurn = (of: OfSession): boolean => isWorking(of) || takenOverBy(of.sessionId).some(isWorking)

/** Whether the browser doesn't answer the asking program now. Calls without a message part come from the developer's own shell. */
export function isAfterTurn({ partId, ...of }: Asker): boolean {
  const turn = turnOfCall(of)
  return partId !== undefined && !(turn && isWorking(turn))
}

/** Whether the browser doesn't answer the asking program now because an agent has left it running. */
export const isShutOut = (asker: Asker): boolean => jobOfCall() !== undefined && isAfterTurn(asker)

/** How long an agent may take to answer in a new turn before it stays with what it had left running. */
const TAKEN_BACK_WITHIN_MS = 30_000
/** If the person has written just as the last turn ended, the next one begins by then. */
const NEXT_TURN_WITHIN_MS = 3000
const LOOK_AGAIN_MS = 100

/** When each was first kept waiting since an agent last took it back. */
const waits = new WeakMap<object, { takenIn: string | undefined; since: number }>()

/** Whether an agent may be about to take the asking program back. */
function mayBeTakenBack(): boolean {
  const job = jobOfCall()
  if (!job) return false
  const turn = isWorking(job) ? journalOf(job.sessionId) : undefined
  if (turn !== undefined) return Date.now() - beganAt(turn) < TAKEN_BACK_WITHIN_MS
  const before = waits.get(job)
  const wait = before?.takenIn === job.takenIn && before ? before : { takenIn: job.takenIn, since: Date.now() }
  waits.set(job, wait)
  return Date.now() - wait.since < NEXT_TURN_WITHIN_MS
}

/**
 * Whether the browser answers the asking program. Long work asks for its next page at any moment, also right before the agent takes it back. So it
 * waits a little for that, as long as it may, rather than fail.
 */
export async function isAnswered(asker: Asker, mayWait: () => boolean): Promise<boolean> {
  while (isAfterTurn(asker)) {
    if (!mayWait() || !mayBeTakenBack()) return false
    await pause(LOOK_AGAIN_MS)
  }
  return true
}

/** Why the browser doesn't answer the asking program. */
export const whyNotAnswered = ({ sessionId }: Asker): string =>
  isTurnOfLeftProgram(sessionId)
    ? 'The browser is closed to you, since a command that was left running gave you this work. Do what needs no browser, and say in your last message what is left: the conversation can do it.'
    : BROWSER_ANSWERS_IN_TURNS

/** The gate of every capability that reads pages or acts in them. */
export const duringTurns = async ({ asker, signal }: Pick<CallContext, 'asker' | 'signal'>): Promise<GateAnswer> =>
  (await isAnswered(asker, () => !signal?.aborted)) ? { kind: 'allowed' } : { kind: 'refused', message: whyNotAnswered(asker) }
