import type { ReactNode } from 'react'

/** What an opened step says when its call achieved nothing, and the act that gets past it. The row sets it at its label's edge. */
export const StepSentence = ({ action, children }: { action?: ReactNode; children: ReactNode }) => (
  <div className="flex flex-col items-start gap-2" data-step-words="">
    <p className="text-sm text-pretty text-muted-foreground select-text">{children}</p>
    {action}
  </div>
)
