import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import { logger } from '../base/logger.ts'
import { machinePreferencesIn } from '../base/preferences.ts'
import { getCaptureEnvironment } from './exceptions/environment.ts'
import { reportLastSession } from './last-session/report-last-session.ts'
import { sendPendingAutomatically } from './pending-problems/send-automatically.ts'
import { describeProblem } from './reports/describe-problem.ts'
import { reportRedactor } from './reports/redaction/known-facts.ts'
import { redactPending } from './reports/redaction/redact-pending.ts'
import { signedInPeople } from './reports/redaction/signed-in-people.ts'
import { sendReport } from './reports/send-report.ts'
import { describeGpuStatus, summarizeGpuStatus } from './watches/gpu-status.ts'
import { watchMainThreadStalls, type RunningProcedures } from './watches/main-thread-stalls.ts'
import { watchProcessCpu } from './watches/process-cpu.ts'
import { startFreezeWatchdog } from './watches/start-freeze-watchdog.ts'

type RunServices = {
  /** The folder with the browser's profiles. */
  browserDir: string
  desktop: () => Desktop | undefined
  procedures: RunningProcedures
}

/** Finds out how the last run ended, and watches over this one. All of it waits for the first window. */
export async function watchRun({ browserDir, desktop, procedures }: RunServices): Promise<void> {
  const { app, userDataDir } = getCaptureEnvironment()
  // Must come before the watchdog, which writes the same marker.
  reportLastSession({
    browserDir,
    describeProblem,
    isPackaged: app.packaged,
    redactTitle: (title) => reportRedactor().text(title),
  })
  const { beat, wasHeld } = startFreezeWatchdog()
  watchMainThreadStalls(beat, { procedures, wasHeld })
  watchProcessCpu({ desktop })
  await Promise.all([
    logGraphics(desktop()),
    sendPendingAutomatically({
      isOn: () => machinePreferencesIn(userDataDir).get('sendErrorReportsAutomatically'),
      redactPending,
      sendReport,
      signedInPeople,
    }),
  ])
}

async function logGraphics(desktop: Desktop | undefined) {
  // The browser may have ended meanwhile. When it restarts, the graphics card is still the same.
  const graphics = await desktop?.health.graphics().catch(() => undefined)
  if (graphics) logger.scope('boot').info(`Graphics: ${describeGpuStatus(summarizeGpuStatus(graphics))}`)
}
