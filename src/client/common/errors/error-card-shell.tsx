/*
 * Lays out a failure as an alert with a heading and, where given, a description, details and a row
 * of buttons.
 */
import type { ReactNode } from 'react'

type ErrorCardShellProps = {
  title: string
  /**
   * Without it the header holds the title alone.
   */
  description?: ReactNode
  /** Details of the error. */
  children?: ReactNode
  /**
   * A fragment counts as present even if everything in it renders nothing, so the footer then
   * stays.
   */
  actions?: ReactNode
}

/** The card shown instead of something that failed. */
export const ErrorCardShell = ({ actions, children, description, title }: ErrorCardShellProps) => (
  <section className="flex w-full max-w-[42rem] flex-col gap-4 rounded-2xl bg-card p-6 text-sm text-card-foreground shadow-sm" role="alert">
    <header className="grid gap-1 select-text">
      <h1 className="text-lg font-semibold">{title}</h1>
      {description && <p className="text-base text-pretty text-muted-foreground">{description}</p>}
    </header>
    {children}
    {actions && <footer className="flex flex-wrap justify-end gap-2">{actions}</footer>}
  </section>
)
