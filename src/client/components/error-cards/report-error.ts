import { createContext, type ReactNode } from 'react'

export type ReportErrorProps = {
  error: unknown
  /** Where the person met it. */
  surface: 'route-error' | 'window-error'
  /** Shown as an example: it is never reported by itself. */
  sample: boolean
}

/** Draws the button by which error cards offer to send a report; by default they offer none. */
export const ReportErrorContext = createContext<(props: ReportErrorProps) => ReactNode>(() => null)
