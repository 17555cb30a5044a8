import { useEffect, useState } from 'react'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { FOLD_MS } from '../../../lib/motion.ts'

/** When a fold has surely closed, counted from when its turn became folded. */
const FOLD_SETTLED_MS = FOLD_MS + 100

/** Whether a turn's fold has closed. One that was folded when it was first drawn never closed in front of the reader. */
export function useHasFoldClosed(isFolded: boolean): boolean {
  const [hasClosed, setHasClosed] = useState(isFolded)
  if (hasClosed && !isFolded) setHasClosed(false)
  useEffect(() => {
    if (!isFolded || hasClosed) return undefined
    const timer = setTimeout(() => setHasClosed(true), FOLD_SETTLED_MS)
    return () => clearTimeout(timer)
  }, [hasClosed, isFolded])
  return hasClosed && isFolded
}

/** The row under the work, which stays where it is on screen from the turn's end until the work above it has folded away. */
export function usePinnedRow({ endedAt, foldedRowIds, rows }: Turn, isFolded: boolean): string | undefined {
  const hasClosed = useHasFoldClosed(isFolded)
  if (hasClosed || !endedAt || !foldedRowIds.size) return undefined
  return rows[rows.findLastIndex(({ id }) => foldedRowIds.has(id)) + 1]?.id
}
