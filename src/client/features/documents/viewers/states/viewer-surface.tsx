import type { ReactNode } from 'react'
import { captureComponentError } from '../../../../common/base/capture.ts'
import { ErrorBoundary } from '../../../../kit/ui/error-boundary.tsx'
import { ViewerErrorContext, viewerErrorReport } from './viewer-errors.ts'

type ViewerSurfaceProps = {
  children: ReactNode
  fallback: ReactNode
  /** Changing it draws a failed viewer again. */
  resetKey: string
}

/** The error boundary around a document's viewer, so that a failure affects nothing else. */
export const ViewerSurface = ({ children, fallback, resetKey }: ViewerSurfaceProps) => (
  <ErrorBoundary
    fallback={(error) => <ViewerErrorContext value={error}>{fallback}</ViewerErrorContext>}
    onError={(error, info) => viewerErrorReport(error) && captureComponentError(error, info)}
    version={resetKey}
  >
    {children}
  </ErrorBoundary>
)
