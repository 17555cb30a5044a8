/*
 * Supplies what the routers show for a failed screen and for an unknown address. The error card
 * combines the router's state with the shared card: the current address gives the title, the
 * matched route and the history decide where the way out leads, and “Try again” invalidates the
 * router so that its routes are loaded anew. The not-found card needs none of this and only links
 * home.
 */
import { Link, rootRouteId, useCanGoBack, useMatch, useRouter } from '@tanstack/react-router'
import { useContext } from 'react'
import { Button } from '../../kit/ui/button.tsx'
import { screenPresentation } from '../screen-names/window-screens.tsx'
import { ErrorCardShell } from './error-card-shell.tsx'
import { ErrorDetails } from './error-details.tsx'
import { ReportErrorContext } from './report-error.ts'

/** Shown in a tab whose screen has failed. The rest of the window keeps working. */
export function ErrorCard({ error, sample = false }: { error: unknown; sample?: boolean }) {
  const router = useRouter()
  // False when the window has no earlier entry, for example if the failed screen was the first one
  // opened.
  const canGoBack = useCanGoBack()
  const reportButton = useContext(ReportErrorContext)
  // With `strict: false` the match is that of whichever route the card is rendered in, so the card
  // works under every route without naming it.
  const failed: { routeId?: string } = useMatch({ strict: false })
  // If the root route itself failed, the card offers “Home” instead of “Go back”.
  const isAtRoot = failed.routeId === rootRouteId
  return (
    <ErrorCardShell
      actions={
        <>
          {reportButton({ error, sample, surface: 'route-error' })}
          <Button asChild variant="outline">
            {isAtRoot ? (
              <Link to="/">Home</Link>
            ) : (
              <Link
                onClick={(event) => {
                  // Without an earlier entry the click stays an ordinary link click and leads to
                  // “/”, so the button works either way.
                  if (!canGoBack) return
                  // Stops the link from also navigating to “/”, which would add a new entry
                  // instead of returning to the old one.
                  event.preventDefault()
                  router.history.back()
                }}
                to="/"
              >
                Go back
              </Link>
            )}
          </Button>
          <Button onClick={() => void router.invalidate()} variant="brand">
            Try again
          </Button>
        </>
      }
      description="Everything else still works. Try again, or go back if it keeps happening."
      title={`Couldn’t show “${screenPresentation(router.state.location.href).title}”`}
    >
      <ErrorDetails error={error} />
    </ErrorCardShell>
  )
}

/** What every router shows instead of a screen that failed. */
export const DefaultErrorComponent = ({ error }: { error: unknown }) => (
  <div className="grid min-h-full place-items-center p-6">
    <ErrorCard error={error} />
  </div>
)

/** What every router shows at an address without a screen. */
export const NotFoundRouteComponent = () => (
  <div className="grid min-h-full place-items-center p-6">
    <ErrorCardShell
      actions={
        <Button asChild>
          <Link to="/">Home</Link>
        </Button>
      }
      description="There’s nothing at this address. It may have moved, or the address may have a typo."
      title="Couldn’t find this page"
    />
  </div>
)
