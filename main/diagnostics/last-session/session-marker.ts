import { mkdirSync, readFileSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs'
import { uptime } from 'node:os'
import path from 'node:path'
import { isOfEarlierBoot, processMark, runningPid } from '@tesselwick/shared/processes/running-process.ts'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { logger } from '../../base/logger.ts'
import { diagnosticsFolder, getCaptureEnvironment } from '../exceptions/environment.ts'
import { isDyingOfError } from '../exceptions/uncaught.ts'
import { getMainLogFilePath } from '../logging/start-logging.ts'

/** Stands in its file from a session's start to its exit. */
type SessionMarker = {
  pid: number
  startedAt: string
  version: string
  /** What of the system ended the session, once it has begun to quit for it. */
  endedBy?: string
  /** By which another process that got the same id later is told apart. */
  process?: string
}

/** A session that never got to exit, until somebody has told of it. */
type EndedSession = { pid?: number; version?: string; endedAt: number }

type Services = { folder?: string; bootedAt?: () => number; now?: () => number; version?: string }

const markerIn = (folder: string) => path.join(folder, 'session.json')
/** The marker of a session that never got to exit, as old as its last sign of life. */
const endedIn = (folder: string) => path.join(folder, 'ended-session.json')
let ownMarker: string | undefined

/**
 * Finds out whether the last session got to exit, and marks this one. It comes first of all, so that a crash of the start is seen
 * too; so it only reads and writes a small file, and what follows from it waits (`takeEndedSession`).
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
      // The clock may have been set since.
      const endedWithComputer = isOfEarlierBoot(marker?.process ?? '') ?? startedAt < bootedAt
      // Before the process is looked at: after a restart of the computer, any program may have its id.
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

/** Moved, since a full disk lets it. */
function keepEnded(folder: string, endedAt: number) {
  renameSync(markerIn(folder), endedIn(folder))
  utimesSync(endedIn(folder), endedAt / 1000, endedAt / 1000)
}

/** Whole or not at all: half a marker would tell of a crash. Nobody waits for the disk; after a power cut it says nothing that matters. */
const writeMarker = (file: string, marker: SessionMarker) => replaceFileSync(file, JSON.stringify(marker), { flush: false, mode: 0o600 })

/** The system wants the app to end, and may not wait until it has. */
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

/** The session before this one, or before one that quit too soon to tell of it, if it never got to exit. Answers it once. */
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

/** As the app leaves: the next session may start before this process has ended, and must not take it for another instance. */
export function removeOwnMarker(): void {
  if (!ownMarker || readSessionMarker(ownMarker)?.pid !== process.pid) return
  try {
    rmSync(ownMarker)
  } catch {
    // The next start will think that this one crashed.
  }
}

/** When the session before wrote its log last: this one has not yet. */
function lastSignOfLife(): number | undefined {
  const log = getMainLogFilePath()
  return log === undefined ? undefined : statSync(log, { throwIfNoEntry: false })?.mtimeMs
}
