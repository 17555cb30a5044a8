import { logger } from '../../base/logger.ts'
import { diagnosticsFolder } from '../exceptions/environment.ts'
import { freezeMarkerIn } from '../watches/freeze-marker.ts'
import { fatalErrorOf, reportNewCrashDumps } from './crash-dumps.ts'
import { reportPreviousCrash } from './previous-crash.ts'
import { reportPreviousFreeze } from './previous-freeze.ts'
import { recordEndedSession, type ProblemServices } from './record-ended-session.ts'
import { takeEndedSession } from './session-marker.ts'

/** Reads what the last session left behind, logs it, and keeps a problem for the bell if that session never got to exit. */
export function reportLastSession({ browserDir, ...services }: ProblemServices & { browserDir: string }): void {
  const session = takeEndedSession()
  const freeze = reportPreviousFreeze(freezeMarkerIn(diagnosticsFolder()), session?.pid)
  const dumps = reportNewCrashDumps({ browserDir, ownDir: diagnosticsFolder() })
  const crashRecord = reportPreviousCrash()
  const fatalError = session?.pid === undefined || !dumps ? undefined : fatalErrorOf(session.pid, diagnosticsFolder())
  const endedAt = freeze ? freeze.startedAt + freeze.frozenMs : (crashRecord?.lastAt ?? session?.endedAt ?? Date.now())
  const summary = { unclean: session !== undefined, freeze, crashRecord, dumps, fatalError, previousVersion: session?.version, endedAt }
  try {
    recordEndedSession(summary, services)
  } catch (error) {
    logger.warn('Could not keep how the last session ended', error)
  }
}
