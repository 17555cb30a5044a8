/*
 * Nests the providers, an error boundary and the services around the shell of the tab that is up.
 * `WindowBorder` sits beside the boundary and not in it, so the border is still drawn when the
 * fallback has replaced the content.
 */
import { RouterContextProvider } from '@tanstack/react-router'
import { LucideProvider } from 'lucide-react'
import { ICON_CONTEXT_VALUE } from '../../lib/icon-context.ts'
import { captureComponentError } from '../../lib/exception-capture/capture.ts'
import { ErrorBoundary } from '../error-boundary.tsx'
import { AppErrorFallback } from '../error-cards/app-error.tsx'
import { WindowZoomRoot } from './window-zoom-root.tsx'
import { useTabUp } from './shell/tab-up.ts'
import { WindowShell } from './shell/window-shell.tsx'
import { WindowBorder } from './window-border.tsx'
import { WindowProviders } from './window-providers.tsx'
import { WindowServices } from './window-services.tsx'

/** An app window on a workspace. What fails outside every tab takes the window's surface, not the window. */
export const WorkspaceWindow = () => (
  <WindowProviders>
    <ErrorBoundary fallback={(error) => <AppErrorFallback error={error} />} onError={captureComponentError}>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <WindowZoomRoot>
          <WindowServices>
            <WindowContent />
          </WindowServices>
        </WindowZoomRoot>
      </LucideProvider>
    </ErrorBoundary>
    <WindowBorder />
  </WindowProviders>
)

function WindowContent() {
  const up = useTabUp()
  // Without a tab that is up there is no router to hand down, so the window stays empty inside its
  // border. The shell gets the same router as the context, and both change together when another
  // tab comes up.
  return (
    up && (
      <RouterContextProvider router={up.router}>
        <WindowShell router={up.router} tab={up.tab} />
      </RouterContextProvider>
    )
  )
}
