import { link } from '@tesselwick/desktop/page/live-link.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { createRoot, type Root } from 'react-dom/client'
import { provideAppFilesBase } from '../shared/app-files.ts'
import { currentOs } from '../shared/os-conventions.ts'
import { toast, provideToastServices } from './kit/ui/toast/index.ts'
import { AppWindow } from './window/app-window.tsx'
import { readAhead } from './window/read-ahead/read-ahead.ts'
import { App } from './window/router-window.tsx'
import { provideRoutes } from './common/tabs/routers/create-router.ts'
import { routeTree } from './screens/route-tree.tsx'
import { api } from './common/base/bridge-api.ts'
import { logger, recordWindowAction } from './common/base/window-logger.ts'
import { connectionLost } from './common/base/rpc/client.ts'
import { CLOSED_PORT_TO_REPORT_KEY } from './common/base/rpc/closed-port.ts'
import { captureException } from './common/base/capture.ts'

declare global {
  /** Kept when modules are reloaded during development, so that the page has only one root. */
  var __ostrelRoot: Root | undefined
}

/** The longest time for which a busy main process may delay the window's first render. */
const READ_AHEAD_MS = 100
const COPIED_AFTER_MS = 1000

/** Renders the window's interface in place of the page's initial frame. */
export async function start(): Promise<void> {
  const element = document.getElementById('root')
  if (!element) return
  document.documentElement.dataset.os = currentOs()
  const isAppWindow = api?.windowType === 'app'
  provideAppFilesBase(link.base)
  provideToastServices({ logger, recordWindowAction })
  provideRoutes(routeTree)
  if (isAppWindow && !api?.isUpgrading) await withinTimeout(readAhead(), READ_AHEAD_MS)
  globalThis.__ostrelRoot ??= createRoot(element, {
    // The error boundaries record these errors, which also writes them to the console.
    onCaughtError() {},
  })
  globalThis.__ostrelRoot.render(isAppWindow ? <AppWindow /> : <App />)
  // Nobody copies before the first picture.
  requestIdleCallback(() => void import('./window/shell/lasting-copies.ts').then(({ makeCopiesLast }) => makeCopiesLast()), {
    timeout: COPIED_AFTER_MS,
  })
  if (!isAppWindow) return
  reportClosedRPCPort(async (error) => (await import('./common/problem-reports/automatic.ts')).sendIfWanted(error, 'window-error')).catch(
    () => {}, // An error is reported at most once.
  )
  void connectionLost.then(() =>
    toast.error('Couldn’t reach the rest of Tesselwick', {
      description: 'What you see may be out of date. Reload the window to catch up.',
      action: { label: 'Reload', onClick: () => location.reload() },
      duration: Infinity,
    }),
  )
}

/**
 * After a reload because of a closed port, records the error once. Also passes it to `send`, which checks whether the person sends reports.
 */
async function reportClosedRPCPort(send?: (error: Error) => Promise<void>): Promise<void> {
  if (sessionStorage.getItem(CLOSED_PORT_TO_REPORT_KEY) === null) return
  // Do this first, so that an error below can't cause a second report.
  sessionStorage.removeItem(CLOSED_PORT_TO_REPORT_KEY)
  const error = new Error("The window's RPC port closed under it; the window reloaded")
  captureException(error)
  await send?.(error)
}
