import { createElement, useState, type ElementType, type ReactNode } from 'react'
import { cn } from '../tools/cn.ts'

type StateArrivalProps = { state: unknown; as?: ElementType; ring?: boolean; className?: string; children?: ReactNode }

/** Highlights a state that has just changed elsewhere. The first state isn't highlighted, nor is the first one after loading. */
export function StateArrival({ as = 'div', children, className, ring = true, state }: StateArrivalProps) {
  const [seen, setSeen] = useState(() => state)
  const [changes, setChanges] = useState(0)
  if (!Object.is(state, seen)) {
    setSeen(() => state)
    if (isPresent(state) && isPresent(seen)) setChanges(changes + 1)
  }
  const arrival = changes > 0 && (ring ? 'state-arrive' : 'state-arrive-quiet')
  return createElement(as, { key: changes, className: cn(arrival, className) }, children)
}

const isPresent = (value: unknown) => value !== undefined && value !== null
