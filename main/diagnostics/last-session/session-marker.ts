import { mkdirSync, readFileSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs'
import { uptime } from 'node:os'
import path from 'node:path'
import { isOfEarlierBoot, processMark, runningPid } from '@tesselwick/shared/processes/running-process.ts'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { logger } from '../../base/logger.ts'
import { diagnosticsFolder, getCaptureEnvironment } from '../exceptions/environment.ts'
import { isDyingOfError } from '../exceptions/uncaught.ts'
import { getMainLogFilePath } from '../logging/start-logging.ts'

/** Stored in a file from a session's start until its exit. */
type SessionMarker = {
  pid: number
  startedAt: string
  version: string
  /** What in the system is ending the session, once the app has begun to quit for it. */
  endedBy?: string
  /** Tells the process apart from a later one with the same id. */
  process?: string
}

/** A session that ended without reaching its exit and hasn't been reported yet. */
type EndedSession = { pid?: number; version?: string; endedAt: number }

type Services = { folder?: string; bootedAt?: () => number; now?: () => number; version?: string }

const markerIn = (folder: string) => path.join(folder, 'session.json')
/** Holds the marker of such a session. The file's modification time is the session's last sign of life. */
const endedIn = (folder: string) => path.join(folder, 'ended-session.json')
let ownMarker: string | undefined

/**
 * Finds out whether the last session reached its exit, and marks this one as running. Call it before anything else, so that a crash during
 * the start is noticed too. It therefore only reads and writes a small file; the rest is left to `takeEndedSession`.
 */
export function reportUncleanExit(services: Services = {}): { previousPid?: number; previousVersion?: string; unclean: boolean } {
  const { folder = diagnosticsFolder(), now = Date.now, version = getCaptureEnvironment().app.version } = services
  const file = markerIn(folder)
  let learned: ReturnType<typeof reportUncleanExit> = { unclean: false }
  try {
    const writtenAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs
    if (writtenAt !== undefined) {
      const marker = readSessionMarker(file)
      const bootedAt = services.bootedAt?.() ?? now() - uptime() * 1000
      const startedAt = marker ? Date.parse(marker.startedAt) : writtenAt
      // Comparing times is only the fallback, since the clock may have been set.
      const endedWithComputer = isOfEarlierBoot(marker?.process ?? '') ?? startedAt < bootedAt
      // Check this before looking for the process: after a restart of the computer, any program may have its id.
      const living = marker && !endedWithComputer ? runningPid(marker.process ?? String(marker.pid)) : undefined
      if (living !== undefined && living !== process.pid) return learned
      if (living === undefined) {
        learned = { previousPid: marker?.pid, previousVersion: marker?.version, unclean: !endedWithComputer && !marker?.endedBy }
        tellEnd(marker, endedWithComputer)
        if (learned.unclean) keepEnded(folder, lastSignOfLife() ?? writtenAt)
      }
    }
    mkdirSync(folder, { recursive: true })
    writeMarker(file, { pid: process.pid, startedAt: new Date(now()).toISOString(), version, process: processMark() })
    if (!ownMarker) process.once('exit', () => isDyingOfError() || removeOwnMarker())
    ownMarker = file
  } catch (error) {
    logger.warn("Could not check the previous session's exit", error)
  }
  return learned
}

function tellEnd(marker: SessionMarker | undefined, endedWithComputer: boolean) {
  const session = `Previous session${marker ? ` (${marker.version}, started ${marker.startedAt})` : ''}`
  if (endedWithComputer) logger.info(`${session} ended with the computer.`)
  else if (marker?.endedBy) logger.info(`${session} was ended by the system (${marker.endedBy}) while it quit.`)
  else logger.warn(`${session} did not exit cleanly: it was force-quit, stopped responding, or crashed.`)
}

/** Renames the marker instead of writing a new one, which also works on a full disk. */
function keepEnded(folder: string, endedAt: number) {
  renameSync(markerIn(folder), endedIn(folder))
  utimesSync(endedIn(folder), endedAt / 1000, endedAt / 1000)
}

/**
 * Written completely or not at all, since half a marker would look like a crash. Doesn't wait for the disk: after a power cut, the marker
 * doesn't matter.
 */
const writeMarker = (file: string, marker: SessionMarker) => replaceOwnFileSync(file, JSON.stringify(marker), { flush: false, mode: 0o600 })

/** Call when the system asks the app to end. The system may not wait until it has. */
export function noteEndedBy(what: string): void {
  const marker = ownMarker && readSessionMarker(ownMarker)
  if (!ownMarker || !marker || marker.pid !== process.pid) return
  try {
    writeMarker(ownMarker, { ...marker, endedBy: what })
  } catch (error) {
    logger.warn('Could not note what ends the app', error)
  }
}

export function readSessionMarker(file: string): SessionMarker | undefined {
  try {
    const { endedBy, pid, process: mark, startedAt, version } = JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>
    if (typeof pid !== 'number' || typeof startedAt !== 'string' || typeof version !== 'string') return undefined
    return {
      pid,
      startedAt,
      version,
      ...(typeof endedBy === 'string' && { endedBy }),
      ...(typeof mark === 'string' && { process: mark }),
    }
  } catch {
    return undefined
  }
}

/**
 * The last session that ended without reaching its exit, unless it has been reported. Returned only once. If the session after it quit too
 * early to report it, this one does.
 */
export function takeEndedSession(folder = diagnosticsFolder()): EndedSession | undefined {
  const file = endedIn(folder)
  try {
    const endedAt = Math.round(statSync(file).mtimeMs)
    const marker = readSessionMarker(file)
    rmSync(file)
    return { pid: marker?.pid, version: marker?.version, endedAt }
  } catch {
    return undefined
  }
}

/** Call when the app exits. The next session may start before this process has ended, and must not take it for another running instance. */
export function removeOwnMarker(): void {
  if (!ownMarker || readSessionMarker(ownMarker)?.pid !== process.pid) return
  try {
    rmSync(ownMarker)
  } catch {
    // The next start will assume that this session crashed.
  }
}

/** When the previous session last wrote its log. Call it before this session writes to it. */
function lastSignOfLife(): number | undefined {
  const log = getMainLogFilePath()
  return log === undefined ? undefined : statSync(log, { throwIfNoEntry: false })?.mtimeMs
}
