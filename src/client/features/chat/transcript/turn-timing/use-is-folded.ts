import { useState } from 'react'
import { isTurnFolded } from '@tesselwick/workspace/lib/transcript/turns/fold.ts'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { usePassed } from '../time.ts'

/** How long a finished turn waits for a summary of its work before it folds without one. */
const FOLD_WAIT_MS = 2000

/** Whether a turn's work is folded into its Worked row. */
export function useIsFolded(turn: Turn): boolean {
  const due = turn.foldedRowIds.size && turn.endedAt ? turn.endedAt.getTime() + FOLD_WAIT_MS : undefined
  // Most turns ended long before they are drawn, and need no timer.
  const [passed] = useState(() => (due !== undefined && due <= Date.now() ? due : undefined))
  const comesDue = usePassed(due === passed ? undefined : due)
  const isDue = comesDue || due === passed
  return isTurnFolded(turn, isDue && due !== undefined ? due : 0)
}
