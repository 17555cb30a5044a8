import { useRef, type ReactNode } from 'react'
import { useHeldView } from './use-held-view.ts'

type HeldViewProps = {
  children: ReactNode
  /** Selects what stands in this view once it has been drawn; without it, its first picture tells. */
  drawn?: string
}

/** Fills its place. What stood there before stays in sight until this has drawn its first page. */
export function HeldView({ children, drawn }: HeldViewProps) {
  const rootRef = useRef<HTMLDivElement>(null)
  const holdRef = useRef<HTMLDivElement>(null)
  useHeldView({ drawn, holdRef, rootRef })
  return (
    <div className="relative size-full overflow-hidden" ref={rootRef}>
      {children}
      <div aria-hidden className="pointer-events-none absolute inset-0 z-10 empty:hidden" inert ref={holdRef} />
    </div>
  )
}
