import { LucideProvider } from 'lucide-react'
import { useContext } from 'react'
import { ChromeInsetProvider } from '../../kit/hooks/use-chrome-collision-padding.ts'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { Button } from '../../kit/ui/button.tsx'
import { Toaster } from '../../kit/ui/toast/index.ts'
import { CHROME_INSET } from '../base/chrome-inset.ts'
import { WindowControls } from '../base/window-controls.tsx'
import { ZoomRoot } from '../base/zoom-root.tsx'
import { ErrorCardShell } from './error-card-shell.tsx'
import { ErrorDetails } from './error-details.tsx'
import { ReportErrorContext } from './report-error.ts'

/** Fills the window when its shell has failed. It depends on nothing that it replaces, and the window can still be moved and closed. */
export const AppErrorFallback = ({ error }: { error: unknown }) => (
  <LucideProvider {...ICON_CONTEXT_VALUE}>
    <ZoomRoot>
      <ChromeInsetProvider value={CHROME_INSET}>
        <div className="flex h-full flex-col bg-shell text-foreground">
          <div className="flex h-(--bar-height) flex-none justify-end [app-region:drag]">
            <WindowControls />
          </div>
          <div className="grid min-h-0 flex-1 place-items-center overflow-auto p-6">
            <AppErrorCard error={error} />
          </div>
        </div>
      </ChromeInsetProvider>
    </ZoomRoot>
    {/* Shows whether a report was sent. The window's own toasts are gone with the rest of the interface. */}
    <Toaster />
  </LucideProvider>
)

export function AppErrorCard({ error, sample = false }: { error: unknown; sample?: boolean }) {
  const reportButton = useContext(ReportErrorContext)
  return (
    <ErrorCardShell
      actions={
        <>
          {reportButton({ error, sample, surface: 'window-error' })}
          <Button onClick={() => location.reload()} variant="brand">
            Reload
          </Button>
        </>
      }
      description="Reload it to go on, or send us a report if it keeps happening."
      title="This window stopped working"
    >
      <ErrorDetails error={error} />
    </ErrorCardShell>
  )
}
