import { RouterContextProvider } from '@tanstack/react-router'
import { useAtomValue } from 'jotai'
import { LucideProvider } from 'lucide-react'
import type { ReactNode } from 'react'
import { setupUpAtom } from '../common/base/setup-up.ts'
import { ICON_CONTEXT_VALUE } from '../kit/tools/icon-context.ts'
import { captureComponentError } from '../common/base/capture.ts'
import { WithDeveloperStrip } from './developer-strip/with-developer-strip.tsx'
import { ErrorBoundary } from '../kit/ui/error-boundary.tsx'
import { AppErrorFallback } from '../common/errors/app-error.tsx'
import { fetchLate } from '../kit/ui/late.tsx'
import { SetupHost } from '../features/setup/frame/setup-host.tsx'
import { WindowZoomRoot } from './frame/window-zoom-root.tsx'
import { useTabUp } from './shell/tab-up.ts'
import { WindowShell } from './shell/window-shell.tsx'
import { WindowBorder } from './frame/window-border.tsx'
import { WindowProviders } from './window-providers.tsx'
import { WindowServices } from './window-services.tsx'

// Start the browser only after the window's first frame.
fetchLate(() => void import('../features/browser/start-browser.ts').then(({ startBrowser }) => startBrowser()))
fetchLate(() => void import('./follow-main.ts').then(({ followMain }) => followMain()))

/** An app window with a workspace. An error outside of every tab replaces the window's content, but the window itself stays. */
export const WorkspaceWindow = () => (
  <WindowProviders>
    <ErrorBoundary fallback={(error) => <AppErrorFallback error={error} />} onError={captureComponentError}>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <WindowZoomRoot>
          <WindowServices>
            <BehindSetup>
              <WindowContent />
            </BehindSetup>
            <SetupHost />
          </WindowServices>
        </WindowZoomRoot>
      </LucideProvider>
    </ErrorBoundary>
    <WindowBorder />
  </WindowProviders>
)

/** While setup covers the window, it is loaded but can't be used. */
function BehindSetup({ children }: { children: ReactNode }) {
  const isSetupUp = useAtomValue(setupUpAtom)
  return (
    <div className="contents" inert={isSetupUp}>
      {children}
    </div>
  )
}

function WindowContent() {
  const up = useTabUp()
  return (
    up && (
      <RouterContextProvider router={up.router}>
        <WithDeveloperStrip onOpenDebugPages={() => up.router.history.push('/debug')}>
          <WindowShell router={up.router} tab={up.tab} />
        </WithDeveloperStrip>
      </RouterContextProvider>
    )
  )
}
