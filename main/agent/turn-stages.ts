/*
 * Puts together the default stages of an agent's turn: the agent, the hooks, message preparation,
 * continuation rules and telemetry. Callers can add hooks, choose how messages are fitted to the
 * window, or replace other stages.
 */
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { fileVersionsOfTurns } from '../file-versions/of-turns.ts'
import { setupChangesOfTurns } from './turn-changes/of-turns.ts'
import { endWaits } from '../agent-tools/bash-call/interruptible-wait.ts'
import { chatChangesOfTurns } from '../agent-tools/chat-commands/turn-chat-changes.ts'
import { requestTelemetry } from '../base/request-telemetry.ts'
import type { TurnStages, WindowFitting } from './contracts.ts'
import { createAgent } from './request/agent.ts'
import { shouldContinueAfterHandingOff, waitsForPerson } from './request/continuation.ts'
import { createPrepareMessages } from './request/prepare-messages.ts'
import { turnRequest } from './request/turn-request.ts'
import { signInWaiters } from './wakes/sign-in-wakes.ts'
import { windowFitting } from './window/fit-window.ts'

/** The purpose under which a session's requests are logged. */
const turnPurpose = ({ chatId, sessionId }: OfSession) => (sessionOfChat(chatId) === sessionId ? 'chat' : 'task')

/** Creates what every session's run is built from. The workspace's start passes in what other rooms add. */
export function createTurnStages({
  fitting = windowFitting,
  hooks = [],
  ...more
}: Partial<TurnStages> & { fitting?: WindowFitting } = {}): TurnStages {
  // `more` is spread last, so a stage passed in replaces the default of the same name, even if its
  // value is undefined. `hooks` is taken out beforehand, so those are added after the built-in
  // ones.
  return {
    agent: createAgent(),
    hooks: [signInWaiters, chatChangesOfTurns, setupChangesOfTurns, fileVersionsOfTurns, ...hooks],
    messageArrived: (sessionId) => endWaits(sessionId),
    prepareModelMessages: createPrepareMessages({ fitting }),
    shouldContinue: shouldContinueAfterHandingOff,
    // Requests are logged as `chat` for the chat's own session and as `task` for another session
    // in it.
    telemetry: ({ chatId, model, sessionId }) =>
      requestTelemetry({ chatId, model, purpose: turnPurpose({ chatId, sessionId }), sessionId }),
    turnRequest,
    waitsForPerson,
    ...more,
  }
}
