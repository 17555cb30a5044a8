/*
 * Draws the card that shows where the Tesselwick folder is or will be, and the note that can sit
 * inside it. Nothing here holds state: the path, the destination and the change handler come in as
 * props, and the row for a known path is left to DestinationRow. A note passed as children lands
 * below the path, within the same rounded box.
 */
import { Info } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../../kit/ui/button.tsx'
import type { Destination } from '../folder-flow.ts'
import { IconWell, SetupRowButton } from '../pieces/setup-row.tsx'
import { DestinationRow } from './destination-row.tsx'

type FolderLocationProps = {
  /**
   * While this is undefined, a grey bar stands in for the row, with the same minimum height and
   * the same button.
   */
  path?: string
  destination?: Destination
  dim?: boolean
  withContents?: boolean
  onChange?: () => void
  changeLabel?: string
  /** A note below the path. */
  children?: ReactNode
}

/** The current or future location of the Tesselwick folder. */
export function FolderLocation({ changeLabel = 'Change', children, destination, dim, onChange, path, withContents }: FolderLocationProps) {
  // Without onChange this is undefined, and neither branch below gets a button.
  const change = onChange && (
    <Button onClick={onChange} size="sm" type="button" variant="outline">
      {changeLabel}
    </Button>
  )
  return (
    <section aria-label="Location">
      <div className="mb-1.5 pl-4 text-xs font-medium text-muted-foreground">Location</div>
      <div className="rounded-2xl bg-card p-2.5 shadow-sm">
        {path === undefined ? (
          <div className="flex min-h-9 items-center justify-between gap-3 pl-1.5">
            <span className="h-3.5 w-44 rounded-full bg-muted" />
            {change}
          </div>
        ) : (
          <DestinationRow
            appearance="setup"
            className="min-h-9 pl-1.5"
            destination={destination}
            dim={dim}
            end={change}
            path={path}
            withContents={withContents}
          />
        )}
        {children}
      </div>
    </section>
  )
}

/**
 * Without an action the note is text only. Its status role lets screen readers announce it.
 */
type FolderNoteProps = { title: string; line: string; icon?: ReactNode; action?: { label: string; onClick: () => void } }

/** A note about the folder above it. */
export const FolderNote = ({ action, icon = <Info />, line, title }: FolderNoteProps) => (
  <div className="mt-2.5 flex items-center gap-3 rounded-xl bg-muted p-2.5 text-left" role="status">
    <IconWell muted>{icon}</IconWell>
    <div className="min-w-0 flex-1">
      <div className="text-sm font-medium">{title}</div>
      <div className="text-xs text-soft-foreground">{line}</div>
    </div>
    {action && <SetupRowButton onClick={action.onClick}>{action.label}</SetupRowButton>}
  </div>
)
