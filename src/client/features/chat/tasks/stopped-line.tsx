import { CircleStop } from 'lucide-react'
import type { ReactNode } from 'react'

/** Says in its words who stopped a task or a turn before it was done. */
export const StoppedLine = ({ action, children }: { action?: ReactNode; children: ReactNode }) => (
  <div className="flex min-h-7 items-center gap-2 text-sm text-muted-foreground select-none" data-slot="stopped-line">
    <span aria-hidden className="grid size-5 shrink-0 place-items-center">
      <CircleStop absoluteStrokeWidth size={14} strokeWidth={1.5} />
    </span>
    <span className="min-w-0 truncate">{children}</span>
    {action}
  </div>
)
