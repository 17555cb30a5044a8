import { ORPCError } from '@orpc/client'
import type { UndoAnswer } from '../../../../../main/files/actions/undo/undo-files.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { tellUndone } from './undo-toast.ts'

export type { UndoAnswer }

type Undo = (asked?: { journalId: string }) => Promise<UndoAnswer>
const undoThere: Undo = (asked) => rpcClient.files.undo.call(asked)

/** Takes back recorded actions, the last one first. One that another undo has taken back is passed over; the first that can't be ends it. */
export async function undoInTurn(journalIds: readonly string[], onUndone: (answer: UndoAnswer) => void, undo = undoThere): Promise<void> {
  for (const journalId of journalIds.toReversed()) {
    try {
      const answer = await undo({ journalId })
      tellUndone(answer.journalId)
      onUndone(answer)
    } catch (error) {
      if (!isNothingToUndo(error)) throw error
    }
  }
}

/** Takes back the newest action, of whichever window. */
export async function undoNewest(undo = undoThere): Promise<UndoAnswer> {
  const answer = await undo()
  answer.journalIds.forEach(tellUndone)
  return answer
}

export const isNothingToUndo = (error: unknown): boolean => error instanceof ORPCError && error.code === 'NOTHING_TO_UNDO'
