/*
 * Gives the kit's page its titled blocks and the wrapping rows within them.
 */
import type { ReactNode } from 'react'

/**
 * The page flows in columns, and `break-inside-avoid` keeps a block from being split between two
 * of them.
 */
export const Section = ({ children, title }: { children: ReactNode; title: string }) => (
  <section className="mb-7 grid break-inside-avoid grid-cols-1 gap-2.5">
    <h2 className="border-b border-border pb-1.5 text-xs font-medium text-muted-foreground">{title}</h2>
    {children}
  </section>
)
export const Row = ({ children }: { children: ReactNode }) => <div className="flex flex-wrap items-center gap-2">{children}</div>
