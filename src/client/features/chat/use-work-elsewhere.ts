import { AT_WORK_FOR_MS, type Elsewhere } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { usePassed } from './transcript/time.ts'

export type WorkElsewhere = { computer: string; isAtWork: boolean; words: string }

/** Says whether another computer is at work on a chat or was interrupted there. Undefined if its last turn has ended or is this computer's. */
export function useWorkElsewhere(elsewhere: Elsewhere | undefined): WorkElsewhere | undefined {
  const isInterrupted = usePassed(elsewhere && elsewhere.grewAt + AT_WORK_FOR_MS)
  if (!elsewhere) return undefined
  const { computer } = elsewhere
  return { computer, isAtWork: !isInterrupted, words: `${isInterrupted ? 'Interrupted' : 'At work'} on ${computer}` }
}
