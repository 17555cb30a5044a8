import { useEffect, useState } from 'react'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { FOLD_MS } from '../../../../kit/tools/motion.ts'

/** The time after which a fold has certainly closed, counted from when its turn became folded. */
const FOLD_SETTLED_MS = FOLD_MS + 100

/** Whether a turn's fold has closed. True from the start for a turn that was already folded when first drawn. */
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

/** The row below the work. It keeps its place on screen from the turn's end until the work above it has folded away. */
export function usePinnedRow({ endedAt, foldedRowIds, rows }: Turn, isFolded: boolean): string | undefined {
  const hasClosed = useHasFoldClosed(isFolded)
  if (hasClosed || !endedAt || !foldedRowIds.size) return undefined
  return rows[rows.findLastIndex(({ id }) => foldedRowIds.has(id)) + 1]?.id
}
