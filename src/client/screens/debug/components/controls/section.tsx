/*
 * Layout pieces for the control sections. A section takes one id and uses it both for the debug
 * state around it and to look up its heading, so the two can't disagree.
 */
import type { ReactNode } from 'react'
import { DebugState } from '../../debug-state.tsx'
import { pieceTitle, type PieceId } from './controls-states.ts'

/** One kind of control, with its own address. */
export const Section = ({ children, description, id }: { children: ReactNode; description?: string; id: PieceId }) => (
  <DebugState className="mb-7 break-inside-avoid" id={id}>
    <section className="grid grid-cols-1 gap-2.5">
      <h2 className="text-base font-semibold">{pieceTitle(id)}</h2>
      {description && <p className="-mt-2 text-pretty text-muted-foreground">{description}</p>}
      {children}
    </section>
  </DebugState>
)

/**
 * A fragment, so heading and children become separate items of the section's grid and get its gap.
 */
export const Gallery = ({ children, label }: { children: ReactNode; label: string }) => (
  <>
    <h3 className="mt-1 border-b border-border pb-1 text-xs text-muted-foreground">{label}</h3>
    {children}
  </>
)

/**
 * The label's fixed width keeps controls in stacked rows aligned.
 */
export const SizeRow = ({ children, size }: { children: ReactNode; size: string }) => (
  <div className="flex items-center gap-2">
    <code className="w-16 shrink-0 font-mono text-xs text-muted-foreground">{size}</code>
    {children}
  </div>
)

export const Row = ({ children }: { children: ReactNode }) => <div className="flex flex-wrap items-center gap-2">{children}</div>
