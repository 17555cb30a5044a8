import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { captureCall } from '../../base/turns/call-context.ts'
import type { CallScope } from '../../shell/contracts.ts'
import type { RunWords } from '../command/connection.ts'
import { TAB_LIST_ARGS } from '../command/only-tab.ts'
import { isUnanswered } from '../command/own-scripts.ts'
import { isAnswered, isShutOut } from '../during-turns.ts'
import type { ProgramResult } from '../services.ts'

// A session's daemon does one thing after the other, also what nobody waits for any more. So it is known for whom it works, and what it does in
// the pages for a program that an agent has left running ends with the turn, too.

export type Work = {
  /** Whether the browser answers whoever gave it this work. Waits a little, unless others want the daemon. */
  isAnswered: () => Promise<boolean>
  /** Whether that is a program left running, and the browser doesn't answer it now. What it has begun may go on, but hears nothing. */
  isShutOut: () => boolean
  /** Settles if the browser doesn't, and others want the daemon. */
  givenUp: Promise<void>
  giveUp: () => void
}

const atWork = new Map<SessionId, Work>()
const waiting = new Map<SessionId, number>()

/** What a session's daemon is working on, if anything. */
export const workOf = (sessionId: SessionId): Work | undefined => atWork.get(sessionId)

/** Gives a session's daemon one thing to do after the other. */
export function oneAfterOther(scope: CallScope, run: RunWords): RunWords {
  const { sessionId } = scope
  const count = (by: number) => waiting.set(sessionId, (waiting.get(sessionId) ?? 0) + by)
  return async (args, given) => {
    const inCall = captureCall()
    const mayWait = () => !waiting.get(sessionId) && !given?.signal?.aborted
    const { promise: givenUp, resolve: giveUp } = Promise.withResolvers<void>()
    const work: Work = {
      isAnswered: () => inCall(() => isAnswered(scope, mayWait)),
      isShutOut: () => inCall(() => isShutOut(scope)),
      givenUp,
      giveUp,
    }
    count(1)
    const before = atWork.get(sessionId)
    if (before && !(await before.isAnswered())) before.giveUp()
    return inTurn(`browser of ${sessionId}`, async () => {
      count(-1)
      const isDone = ({ stderr, stdout }: ProgramResult) => !given?.signal?.aborted && !isUnanswered(stderr + stdout)
      // Once it answers this, it is done with what was left to it.
      const answer = atWork.has(sessionId) ? await run(TAB_LIST_ARGS, { signal: given?.signal }) : undefined
      if (answer && !isDone(answer)) return answer
      atWork.set(sessionId, work)
      const result = await run(args, given)
      if (isDone(result)) atWork.delete(sessionId)
      return result
    })
  }
}
