import type { ReactNode } from 'react'

/** The introduction at the top of a page. */
export const Lead = ({ children }: { children: ReactNode }) => (
  <p className="max-w-(--transcript-column) text-pretty text-muted-foreground">{children}</p>
)
