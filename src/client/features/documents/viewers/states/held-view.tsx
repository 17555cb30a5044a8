import { useRef, type ReactNode } from 'react'
import { useHeldView } from './use-held-view.ts'

type HeldViewProps = {
  children: ReactNode
  /** Selects an element that exists once the view has been drawn. Without it, the view's first picture counts. */
  drawn?: string
}

/** Fills its place with a view. The previous view stays visible until this one has drawn its first page. */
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
