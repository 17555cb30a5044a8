import { useCallback, useState, type ReactNode } from 'react'
import { onceNear } from '../../kit/hooks/use-near-viewport.ts'

/** Enough rows to fill the page. More are added in steps of this size, so that none delays a frame. */
const PART = 12

/**
 * How much of a long list to render. It starts with the beginning, and grows as the person scrolls near the end. Render `end` after the
 * last row. At least `atLeast` rows are always included, for links that lead to a certain row.
 */
export function useGrowingList(length: number, atLeast = 0): { shown: number; end: ReactNode } {
  const [count, setCount] = useState(PART)
  const shown = Math.min(Math.max(count, atLeast), length)
  const ref = useCallback((element: Element | null) => (element ? onceNear(element, () => setCount(shown + PART)) : undefined), [shown])
  return { shown, end: shown < length && <div aria-hidden className="h-px" key={shown} ref={ref} /> }
}
