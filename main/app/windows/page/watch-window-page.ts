import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { CaptureException, Logger } from '@tesselwick/shared/logger.ts'
import { faultGate } from '../../../diagnostics/faults/fault-gate.ts'
import { logProcessGone } from '../../../diagnostics/faults/process-gone.ts'
import { watchUnresponsive } from '../../../diagnostics/faults/unresponsive.ts'

/** If a page crashes again within this time, it isn't reloaded, because that could go on forever. */
const RELOAD_SPACING_MS = 60_000

/** Logs what happens to a window's page, and reloads the page if its process has crashed. */
export function watchWindowPage(
  window: AppWindow,
  { logger, capture, now = () => performance.now() }: { logger: Pick<Logger, 'info'>; capture: CaptureException; now?: () => number },
): void {
  let reloadedAt = -Infinity
  window.on('crashed', (end) => {
    const value = 'The process of a window’s page ended'
    logProcessGone(faultGate, end, {
      line: `The process of ${window.id} ended (${end.reason}, ${end.exitCode})`,
      type: 'WindowGone',
      value,
    })
    if (now() - reloadedAt < RELOAD_SPACING_MS) return
    reloadedAt = now()
    window.reload().catch((error: unknown) => capture(new Error('A window’s page could not be loaded anew', { cause: error })))
  })
  watchUnresponsive(faultGate, window)
  window.on('answering', () => logger.info(`The page of ${window.id} answers again`))
}
