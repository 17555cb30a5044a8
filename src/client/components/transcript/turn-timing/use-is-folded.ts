import { useState } from 'react'
import { isTurnFolded } from '@tesselwick/workspace/lib/transcript/turns/fold.ts'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { usePassed } from '../time.ts'

/** How long a finished turn waits for its work to be summed up before it folds without. */
const FOLD_WAIT_MS = 2000

/** Whether a turn's work stands behind its Worked row. */
export function useIsFolded(turn: Turn): boolean {
  const due = turn.foldedRowIds.size && turn.endedAt ? turn.endedAt.getTime() + FOLD_WAIT_MS : undefined
  // Most turns were over long before they are drawn: nothing has to wait for them.
  const [passed] = useState(() => (due !== undefined && due <= Date.now() ? due : undefined))
  const comesDue = usePassed(due === passed ? undefined : due)
  const isDue = comesDue || due === passed
  return isTurnFolded(turn, isDue && due !== undefined ? due : 0)
}
