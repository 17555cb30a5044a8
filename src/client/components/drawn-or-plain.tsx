import type { ReactNode } from 'react'
import { captureComponentError } from '../lib/exception-capture/capture.ts'
import { ErrorBoundary } from './error-boundary.tsx'

type DrawnOrPlainProps = {
  children: ReactNode
  /** What it says, in words alone. */
  text: () => string
  /** Another version is tried anew. While words arrive it stays the same, or each of them would fail again. */
  version?: unknown
}

/** Draws what others wrote, or its plain text where it cannot be drawn. What stands around it stays as it is. */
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
