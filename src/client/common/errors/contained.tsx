/*
 * Renders its children inside an error boundary and, when one of them throws, puts a card with the
 * error's details in their place. The card's report button comes from context and may be nothing.
 * Its other button raises a counter that goes to the boundary as `version`, which is how a new
 * attempt is requested.
 */
import { useContext, useState, type ReactNode } from 'react'
import { captureComponentError } from '../base/capture.ts'
import { ErrorBoundary } from '../../kit/ui/error-boundary.tsx'
import { Button } from '../../kit/ui/button.tsx'
import { ErrorCardShell } from './error-card-shell.tsx'
import { ErrorDetails } from './error-details.tsx'
import { ReportErrorContext } from './report-error.ts'

/** For content outside of the tabs that can be closed. If it fails, the rest of the window keeps working. */
export function Contained({ children }: { children?: ReactNode }) {
  // Each press of “Try again” after a further failure gives the boundary a number it hasn't had
  // yet: 0, then 1, then 2.
  const [attempt, setAttempt] = useState(0)
  // `fallback` is a callback, not a component, so the hook has to be called out here.
  const reportButton = useContext(ReportErrorContext)
  return (
    <ErrorBoundary
      fallback={(error) => (
        <div className="min-h-0 flex-1 overflow-auto p-3">
          <ErrorCardShell
            actions={
              <>
                {reportButton({ error, sample: false, surface: 'route-error' })}
                <Button onClick={() => setAttempt(attempt + 1)} variant="brand">
                  Try again
                </Button>
              </>
            }
            description="Everything else still works. Try again, or close this if it keeps happening."
            title="Couldn’t show this"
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
