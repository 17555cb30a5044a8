import type { ReactNode } from 'react'

/** What an open step says if its call achieved nothing, with the button that solves it. The text is aligned with the row's label. */
export const StepSentence = ({ action, children }: { action?: ReactNode; children: ReactNode }) => (
  <div className="flex flex-col items-start gap-2" data-step-words="">
    <p className="text-sm text-pretty text-muted-foreground select-text">{children}</p>
    {action}
  </div>
)
