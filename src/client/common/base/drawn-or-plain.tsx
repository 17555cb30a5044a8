import type { ReactNode } from 'react'
import { captureComponentError } from './capture.ts'
import { ErrorBoundary } from '../../kit/ui/error-boundary.tsx'

type DrawnOrPlainProps = {
  children: ReactNode
  /** The content as plain text. */
  text: () => string
  /** A new version is tried again after an error. Keep it the same while text is streaming in, or every piece would fail again. */
  version?: unknown
}

/** Renders content written by others. If that throws, shows its plain text, and everything around it stays. */
export const DrawnOrPlain = ({ children, text, version }: DrawnOrPlainProps) => (
  <ErrorBoundary fallback={() => <PlainText text={text()} />} onError={captureComponentError} version={version}>
    {children}
  </ErrorBoundary>
)

const PlainText = ({ text }: { text: string }) => (
  <div className="min-w-0 wrap-anywhere whitespace-pre-wrap" data-slot="plain-text">
    {text.trim()}
  </div>
)
