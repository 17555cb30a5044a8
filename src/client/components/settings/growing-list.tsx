import { useCallback, useState, type ReactNode } from 'react'
import { onceNear } from '../../hooks/use-near-viewport.ts'

/** As many rows as fill the page. More come in parts of that size, so that none holds up a frame. */
const PART = 12

/**
 * How much of a long list is drawn: its beginning at once, and more as the person comes near its end. `end` stands after the last row.
 * Up to `atLeast` it is drawn in any case, for a row that the person is led to.
 */
export function useGrowingList(length: number, atLeast = 0): { shown: number; end: ReactNode } {
  const [count, setCount] = useState(PART)
  const shown = Math.min(Math.max(count, atLeast), length)
  const ref = useCallback((element: Element | null) => (element ? onceNear(element, () => setCount(shown + PART)) : undefined), [shown])
  return { shown, end: shown < length && <div aria-hidden className="h-px" key={shown} ref={ref} /> }
}
