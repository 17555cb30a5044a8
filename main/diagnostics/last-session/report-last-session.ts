/*
 * Gathers the traces of the session before this one (its ended-session marker, a freeze marker,
 * crash dumps, a crash record) and folds them into one summary, from which `recordEndedSession`
 * decides whether there is a problem to show. The session marker comes first, because its process
 * id decides whose freeze and whose fatal error count. The crash record and the freeze marker are
 * removed as they are read, so a second call wouldn't find them again.
 */
import { existsSync, readFileSync, rmSync, statSync } from 'node:fs'
import { runningPid } from '@tesselwick/shared/processes/running-process.ts'
import { logger } from '../../base/logger.ts'
import { diagnosticsFolder } from '../exceptions/environment.ts'
import { freezeMarkerIn, readFreezeMarker } from '../watches/freeze-marker.ts'
import { fatalErrorOf, reportNewCrashDumps } from './crash-dumps.ts'
import { recordEndedSession, type ProblemServices } from './record-ended-session.ts'
import { takeEndedSession } from './session-marker.ts'
import { ExceptionEventSchema, type ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'
import { storeExceptionEvent } from '../exceptions/exception-store.ts'
import { formatExceptionEvent } from '../exceptions/format-event.ts'
import { crashRecordFile } from '../exceptions/uncaught.ts'
import { describeFreeze, type Freeze } from '../watches/freeze-watch.ts'

/** Reads and logs what the last session left behind. Adds a problem to the bell if that session ended without reaching its exit. */
export function reportLastSession({ browserDir, ...services }: ProblemServices & { browserDir: string }): void {
  const session = takeEndedSession()
  const freeze = reportPreviousFreeze(freezeMarkerIn(diagnosticsFolder()), session?.pid)
  const dumps = reportNewCrashDumps({ browserDir, ownDir: diagnosticsFolder() })
  const crashRecord = reportPreviousCrash()
  // A fatal error is looked up by process id, so it needs a known session, and only when there are
  // new dumps.
  const fatalError = session?.pid === undefined || !dumps ? undefined : fatalErrorOf(session.pid, diagnosticsFolder())
  // The most exact source wins. A freeze that started at 10,000 and lasted 5,000 ms gives 15,000;
  // without one, the crash record's time counts, then the session's last sign of life, then now.
  const endedAt = freeze ? freeze.startedAt + freeze.frozenMs : (crashRecord?.lastAt ?? session?.endedAt ?? Date.now())
  // Without an ended session `unclean` is false and no problem is added, yet the crash record and
  // freeze above have already been logged and removed.
  const summary = { unclean: session !== undefined, freeze, crashRecord, dumps, fatalError, previousVersion: session?.version, endedAt }
  try {
    recordEndedSession(summary, services)
  } catch (error) {
    logger.warn('Could not keep how the last session ended', error)
  }
}

const MAX_CRASH_RECORD_BYTES = 4 * 1024 * 1024

/** The uncaught error that ended a session. Returned only once, even if the caller fails. */
function reportPreviousCrash(file = crashRecordFile()): ExceptionEvent | undefined {
  try {
    const size = statSync(file, { throwIfNoEntry: false })?.size
    if (size === undefined) return undefined
    const text = size > MAX_CRASH_RECORD_BYTES ? undefined : readFileSync(file, 'utf8')
    // Comes before the size and schema checks, so a bad record costs one warning and not one per
    // start.
    rmSync(file)
    if (text === undefined) {
      logger.warn("Previous session's crash record was too large to read")
      return undefined
    }
    const record = ExceptionEventSchema.safeParse(JSON.parse(text))
    if (!record.success) {
      logger.warn("Previous session's crash record was unreadable", record.error)
      return undefined
    }
    logger.error(`Previous session hit an uncaught exception:\n${formatExceptionEvent(record.data, { breadcrumbs: 0 })}`)
    storeExceptionEvent(record.data, { once: true })
    return record.data
  } catch (error) {
    logger.warn('Could not read the previous crash record', error)
    return undefined
  }
}

/**
 * The freeze in which the previous session ended. A freeze of any other process is only logged, since that process has no session marker.
 */
export function reportPreviousFreeze(file: string, previousPid: number | undefined): Freeze | undefined {
  try {
    if (!existsSync(file)) return undefined
    const marker = readFreezeMarker(file)
    // Prefers the mark that tells a process from a later one with the same id, and falls back on
    // the bare id. An unreadable marker leaves this undefined.
    const living = marker && runningPid(marker.process ?? String(marker.pid))
    // Another process that still runs may yet recover, so its marker stays. A match with this
    // process's own id counts as left over.
    if (living !== undefined && living !== process.pid) return undefined
    // Also clears a marker that couldn't be read, which is why the check for one follows.
    rmSync(file)
    if (!marker) return undefined
    logger.warn(`A session (${marker.version}) ended with its main thread frozen for ${describeFreeze(marker)}.`)
    const { cpu, frozenMs, pid, startedAt } = marker
    // The reduced object leaves out the marker's process details. A freeze of another process has
    // been logged by now, but must not be blamed on the session.
    return pid === previousPid ? { cpu, frozenMs, startedAt } : undefined
  } catch (error) {
    logger.warn('Could not read the previous freeze', error)
    return undefined
  }
}
