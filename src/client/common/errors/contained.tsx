import { useContext, useState, type ReactNode } from 'react'
import { captureComponentError } from '../base/capture.ts'
import { ErrorBoundary } from '../../kit/ui/error-boundary.tsx'
import { Button } from '../../kit/ui/button.tsx'
import { ErrorCardShell } from './error-card-shell.tsx'
import { ErrorDetails } from './error-details.tsx'
import { ReportErrorContext } from './report-error.ts'

/** For content outside of the tabs that can be closed. If it fails, the rest of the window keeps working. */
export function Contained({ children }: { children?: ReactNode }) {
  const [attempt, setAttempt] = useState(0)
  const reportButton = useContext(ReportErrorContext)
  return (
    <ErrorBoundary
      fallback={(error) => (
        <div className="min-h-0 flex-1 overflow-auto p-3">
          <ErrorCardShell
            actions={
              <>
                <Button onClick={() => setAttempt(attempt + 1)} variant="brand">
                  Try again
                </Button>
                {reportButton({ error, sample: false, surface: 'route-error' })}
              </>
            }
            description="Something didn’t work as expected. Try again, or close this if it keeps happening."
          >
            <ErrorDetails error={error} />
          </ErrorCardShell>
        </div>
      )}
      onError={captureComponentError}
      version={attempt}
    >
      {children}
    </ErrorBoundary>
  )
}
