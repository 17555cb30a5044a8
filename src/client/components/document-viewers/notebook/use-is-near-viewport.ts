import { useEffect, useState, type RefObject } from 'react'
import { onceNear } from '../../../hooks/use-near-viewport.ts'

const NEAR_PX = 600

/** Whether an element has come near the notebook's view. It stays so: what was coloured once keeps its colours. */
export function useIsNearViewport(ref: RefObject<Element | null>): boolean {
  const [isNear, setNear] = useState(false)
  useEffect(() => (ref.current ? onceNear(ref.current, () => setNear(true), NEAR_PX) : undefined), [ref])
  return isNear
}
