import type { ReactNode } from 'react'
import { captureComponentError } from '../../../lib/exception-capture/capture.ts'
import { ErrorBoundary } from '../../error-boundary.tsx'
import { ViewerErrorContext, viewerErrorReport } from './viewer-errors.ts'

type ViewerSurfaceProps = {
  children: ReactNode
  /** Drawn in place of a viewer that fails. */
  fallback: ReactNode
  /** Another one draws the viewer afresh. */
  resetKey: string
}

/** Around a document's viewer: one that fails takes itself away, and nothing else. */
export const ViewerSurface = ({ children, fallback, resetKey }: ViewerSurfaceProps) => (
  <ErrorBoundary
    fallback={(error) => <ViewerErrorContext value={error}>{fallback}</ViewerErrorContext>}
    onError={(error, info) => viewerErrorReport(error) && captureComponentError(error, info)}
    version={resetKey}
  >
    {children}
  </ErrorBoundary>
)
