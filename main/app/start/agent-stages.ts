import type { TurnStages } from '../../agent/contracts.ts'
import { createAgent } from '../../agent/request/agent.ts'
import { shouldContinueAfterHandingOff } from '../../agent/request/continuation.ts'
import { createPrepareMessages } from '../../agent/request/prepare-messages.ts'
import { turnRequest } from '../../agent/request/turn-request.ts'

/** What every turn of the app's agents is made of. */
export const createTurnStages = (): TurnStages => ({
  agent: createAgent(),
  prepareModelMessages: createPrepareMessages(),
  turnRequest,
  shouldContinue: shouldContinueAfterHandingOff,
})
