import { link } from '@tesselwick/desktop/page/live-link.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { createRoot, type Root } from 'react-dom/client'
import { provideAppFilesBase } from '../shared/app-files.ts'
import { currentOs } from '../shared/os-conventions.ts'
import { toast, provideToastServices } from './components/ui/toast/index.ts'
import { AppWindow } from './components/window/app-window.tsx'
import { readAhead } from './components/window/read-ahead.ts'
import { App } from './components/window/router-window.tsx'
import { api } from './lib/bridge-api.ts'
import { logger, recordWindowAction } from './lib/window-logger.ts'
import { connectionLost } from './rpc/client.ts'
import { CLOSED_PORT_TO_REPORT_KEY } from './rpc/closed-port.ts'
import { captureException } from './lib/exception-capture/capture.ts'

declare global {
  /** Survives a reload of modules while developing, so that the page keeps one root. */
  var __ostrelRoot: Root | undefined
}

/** A main process that is busy keeps the window from being drawn no longer than this. */
const READ_AHEAD_MS = 100

/** Mounts the window's interface, in the place of the frame that the page came with. */
export async function start(): Promise<void> {
  const element = document.getElementById('root')
  if (!element) return
  document.documentElement.dataset.os = currentOs()
  const isAppWindow = api?.windowType === 'app'
  provideAppFilesBase(link.base)
  provideToastServices({ logger, recordWindowAction })
  if (isAppWindow && !api?.isUpgrading) await withinTimeout(readAhead(), READ_AHEAD_MS)
  globalThis.__ostrelRoot ??= createRoot(element, {
    // Whoever catches an error captures it, which writes it to the console too.
    onCaughtError() {},
  })
  globalThis.__ostrelRoot.render(isAppWindow ? <AppWindow /> : <App />)
  if (!isAppWindow) return
  reportClosedRPCPort(async (error) => (await import('./lib/problem-reports/automatic.ts')).sendIfWanted(error, 'window-error')).catch(
    () => {}, // It is told once, or not at all.
  )
  void connectionLost.then(() =>
    toast.error('Couldn’t reach the rest of Tesselwick', {
      description: 'What you see may be out of date. Reload the window to catch up.',
      action: { label: 'Reload', onClick: () => location.reload() },
      duration: Infinity,
    }),
  )
}

/** After a reload for a closed port: records the loss once, and hands it to `send`, which asks whether the person sends reports. */
async function reportClosedRPCPort(send?: (error: Error) => Promise<void>): Promise<void> {
  if (sessionStorage.getItem(CLOSED_PORT_TO_REPORT_KEY) === null) return
  // First, so that a failure below never brings a second report.
  sessionStorage.removeItem(CLOSED_PORT_TO_REPORT_KEY)
  const error = new Error("The window's RPC port closed under it; the window reloaded")
  captureException(error)
  await send?.(error)
}
