import type { ReactNode } from 'react'

/** The line that a page begins with. */
export const Lead = ({ children }: { children: ReactNode }) => (
  <p className="max-w-(--transcript-column) text-pretty text-muted-foreground">{children}</p>
)
