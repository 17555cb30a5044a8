import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { currentCall, getTurnContext } from '../../../base/turns/call-context.ts'
import { hasTold, type Subject } from '../../../base/turns/notes-under-way.ts'
import type { OfSession } from '../../../base/turns/turn-hook.ts'
import { isTurnOver, journalOf, sessionOf } from '../../changes/journal.ts'
import type { ProcessRecord } from '../background/process-record.ts'
import { allRecords, processRecord } from '../background/registry.ts'

// A program that an agent has left running goes on after its turn, when nobody looks. What is open only during a turn is open to it again from the
// moment an agent takes it back with `fg`, until the end of that turn. Whose program it is tells the call for which the app has started it.

/** Whether the code runs for a program that has outlasted its turn. */
export function isLeftProgramsCall(): boolean {
  const { changes } = currentCall()
  return changes !== undefined && isTurnOver(changes.journal)
}

/** The background process for which the code runs. */
export function jobOfCall(): ProcessRecord | undefined {
  const { changes } = currentCall()
  return changes && allRecords().find(({ call }) => call?.journal === changes.journal && call.call === changes.call)
}

const isTakenBack = ({ sessionId, takenIn }: ProcessRecord) => takenIn !== undefined && takenIn === journalOf(sessionId)

/** The session in whose turn the asking program may act. Undefined for one that has outlasted its turn, unless an agent has taken it back. */
export function turnOfCall(asker: OfSession): OfSession | undefined {
  if (!isLeftProgramsCall()) return asker
  const job = jobOfCall()
  return job && isTakenBack(job) ? job : undefined
}

/** Tasks whose last work came from a program that has outlasted its turn. They do it as if their chat had said so, also “Run prices.sh”. */
const workOfLeftPrograms = new Set<SessionId>()

/** Call before a task is given work. */
export function noteWorkGiven(task: SessionId, asker: OfSession): void {
  if (turnOfCall(asker)) workOfLeftPrograms.delete(task)
  else workOfLeftPrograms.add(task)
}

/** Whether what is open only during a turn stays closed in the session's own, since it does what a left program has told it. */
export const isTurnOfLeftProgram = (session: SessionId): boolean => workOfLeftPrograms.has(session)

/** The tasks that have taken over a command of this session. */
export const takenOverBy = (session: SessionId): OfSession[] =>
  allRecords().filter((job) => job.call && sessionOf(job.call.journal) === session && job.sessionId !== session && isTakenBack(job))

/** Call when an agent stays with a command that goes on in the background. */
export function takeBack(sessionId: SessionId, id: string): void {
  const job = processRecord(sessionId, id)
  const journal = journalOf(sessionId)
  // A program that was itself left running can't do this.
  if (job && currentCall().changes?.journal === journal) job.takenIn = journal
}

/**
 * Call right before a change that belongs on a turn's card. Throws for a program that has outlasted its turn, since the person wouldn't see
 * what it changes.
 */
export function requireTurn(subject: Subject): void {
  const turn = getTurnContext()
  const journal = turn && journalOf(turn.sessionId)
  if (turn && ((journal !== undefined && hasTold(subject, journal)) || turnOfCall(turn)?.sessionId !== turn.sessionId))
    throw new Error(
      'this works only during a turn, whose reply shows the user what changed. Stay with the command (`fg`), or do this in a call of its own.',
    )
}
