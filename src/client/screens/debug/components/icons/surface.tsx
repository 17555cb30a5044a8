/*
 * Frames a group of icons as a debug state with a heading, and offers a small caption and a
 * section title for use with it. The state's id also picks the heading, through iconsLabel, unless
 * a label is given.
 */
import type { ReactNode } from 'react'
import { DebugState } from '../../debug-state.tsx'
import { iconsLabel } from './icons-states.ts'

type SurfaceProps = {
  children: ReactNode
  /**
   * Taken from the parameter of iconsLabel, because the id type is not exported; an id missing
   * from iconsStates fails the type check.
   */
  id: Parameters<typeof iconsLabel>[0]
  /**
   * Replaces the label from iconsStates. Only undefined falls back to it, so an empty string gives
   * an empty heading.
   */
  label?: string
  /** The module that draws these icons. */
  source?: string
}

/** One place in the app where icons are used. */
export const Surface = ({ children, id, label = iconsLabel(id), source }: SurfaceProps) => (
  <DebugState className="grid grid-cols-[minmax(0,1fr)] gap-3" id={id}>
    <header className="flex items-baseline gap-3">
      <h3 className="font-medium">{label}</h3>
      {source && <code className="font-mono text-xs text-muted-foreground">{source}</code>}
    </header>
    <div className="flex flex-wrap items-end gap-4">{children}</div>
  </DebugState>
)

export const Labeled = ({ children, label }: { children: ReactNode; label: string }) => (
  <figure className="grid justify-items-center gap-1">
    {children}
    <figcaption className="text-2xs text-muted-foreground">{label}</figcaption>
  </figure>
)

export const SectionTitle = ({ children }: { children: ReactNode }) => (
  <h2 className="text-2xs font-medium tracking-wide text-muted-foreground uppercase">{children}</h2>
)
