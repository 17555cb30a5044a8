/*
 * Lays out lists of states: titled sections, rows with text before their controls, and small
 * buttons for those controls. StateRow puts a Row into a DebugState under the same id and looks up
 * its label in `appStates`. An id that isn't listed there is shown as its own label.
 */
import type { ReactNode } from 'react'
import { Button } from '../../../components/ui/button.tsx'
import { DebugState } from '../debug-state.tsx'
import { appStates } from './app-states.ts'

/**
 * With no children the box is hidden by `empty:hidden`, while the title stays.
 */
export const StateSection = ({ children, title }: { children: ReactNode; title: string }) => (
  <section className="grid gap-2">
    <h2 className="font-semibold">{title}</h2>
    <div className="divide-y divide-border overflow-hidden rounded-xl bg-card inset-ring inset-ring-border empty:hidden">{children}</div>
  </section>
)

type RowProps = { children: ReactNode; description?: string; label: string }

/**
 * The text takes the free width and may shrink, so the children stay at the row's end.
 */
export const Row = ({ children, description, label }: RowProps) => (
  <div className="flex min-h-12 items-center gap-4 px-4 py-2">
    <div className="min-w-0 flex-1">
      <p>{label}</p>
      {description && <p className="text-xs text-pretty text-muted-foreground">{description}</p>}
    </div>
    {children}
  </div>
)

/** A row that has an address of its own. */
export const StateRow = ({ children, description, id }: { children: ReactNode; description?: string; id: string }) => (
  <DebugState className="rounded-none -outline-offset-2" id={id}>
    <Row description={description} label={appStates.find((state) => state.id === id)?.label ?? id}>
      {children}
    </Row>
  </DebugState>
)

export const StateButton = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <Button onClick={onClick} size="sm" type="button" variant="outline">
    {label}
  </Button>
)
