import { createContext, type ReactNode } from 'react'

export type ReportErrorProps = {
  error: unknown
  surface: 'route-error' | 'window-error'
  /** An example error, which is never reported automatically. */
  sample: boolean
}

/** Renders the button with which error cards offer to send a report. By default there is none. */
export const ReportErrorContext = createContext<(props: ReportErrorProps) => ReactNode>(() => null)
