import { appendFileSync } from 'node:fs'
import { clearFreezeMarker, writeFreezeMarker } from './freeze-marker.ts'
import { createFreezeWatch, describeFreeze, FREEZE_CHECK_MS, type Freeze } from './freeze-watch.ts'

const MAX_LOGGED_FREEZES = 20

export type WatchdogData = {
  /** Two counters in shared memory: the main thread's heartbeats and the watchdog's checks. */
  beats: Int32Array<SharedArrayBuffer>
  logFile?: WorkerLog
  markerPath: string
  pid: number
  /** Tells the process apart from later ones with the same id. */
  mark: string
  version: string
}
export type WatchdogMessage = { recovered: Freeze }

/** Runs in the watchdog's thread. It continues while the main thread is frozen, so it writes the log and the marker itself. */
export function runFreezeWatchdog(
  { beats, logFile, mark, markerPath, pid, version }: WatchdogData,
  post: (message: WatchdogMessage) => void,
): void {
  const watch = createFreezeWatch()
  let freezes = 0

  setInterval(() => {
    Atomics.add(beats, 1, 1)
    const found = watch.check({ at: performance.now(), beats: Atomics.load(beats, 0), cpu: process.cpuUsage(), now: Date.now() })
    if (!found) return
    const { freeze, kind } = found
    if (kind === 'recovered') {
      clearFreezeMarker(markerPath, pid)
      return post({ recovered: freeze })
    }
    if (kind === 'frozen') {
      freezes++
      if (freezes <= MAX_LOGGED_FREEZES) appendLine(logFile, `Main thread frozen for ${describeFreeze(freeze)}, and counting`)
      else if (freezes === MAX_LOGGED_FREEZES + 1)
        appendLine(logFile, `Main thread froze ${MAX_LOGGED_FREEZES} times this launch; later freezes are left out of the log`)
    }
    writeFreezeMarker(markerPath, { ...freeze, pid, process: mark, version })
  }, FREEZE_CHECK_MS)
}

/** The log to which other threads may append complete lines. */
type WorkerLog = { path: string; format: 'text' | 'json' }

/** Writes a warning from any thread. It is on disk when this returns, since nobody may be left to write it later. */
function appendLine(log: WorkerLog | undefined, message: string): void {
  if (!log) return
  const time = new Date().toISOString()
  const line =
    log.format === 'text'
      ? `[${time}] [warn] (mainThread) ${message}`
      : JSON.stringify({ level: 'warn', msg: message, scope: 'mainThread', time })
  try {
    appendFileSync(log.path, `${line}\n`)
  } catch {
    // A full disk must not end the watchdog.
  }
}
