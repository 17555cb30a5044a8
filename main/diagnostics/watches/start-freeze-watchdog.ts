import { mkdirSync } from 'node:fs'
import { Worker } from 'node:worker_threads'
import { alarms } from '@tesselwick/shared/alarm-gate.ts'
import { processMark } from '@tesselwick/shared/processes/running-process.ts'
import { logger } from '../../base/logger.ts'
import { diagnosticsFolder, getCaptureEnvironment } from '../exceptions/environment.ts'
import { getLogFileForWorkers } from '../logging/start-logging.ts'
import { freezeMarkerIn } from './freeze-marker.ts'
import { describeFreeze, FREEZE_CHECK_MS } from './freeze-watch.ts'
import type { WatchdogData, WatchdogMessage } from './run-freeze-watchdog.ts'

const ENTRY = new URL('./freeze-watchdog-worker.ts', import.meta.url)
/** If this many of the watchdog's checks are missing in a pause, the whole process stood still. */
const HELD_CHECKS = 3

type Heartbeat = {
  /** Call regularly while the main thread runs. */
  beat: () => void
  /** Whether the whole process stood still for most of the time between the last two beats, as when the computer sleeps. */
  wasHeld: (ms: number) => boolean
}

/** Starts a thread that notices when the main thread freezes, even if the app ends that way. */
export function startFreezeWatchdog(): Heartbeat {
  const log = logger.scope('mainThread')
  const beats = new Int32Array(new SharedArrayBuffer(8))
  let isWatched = false
  let [before, last] = [0, 0]
  try {
    const folder = diagnosticsFolder()
    mkdirSync(folder, { recursive: true })
    const workerData: WatchdogData = {
      beats,
      logFile: getLogFileForWorkers(),
      markerPath: freezeMarkerIn(folder),
      pid: process.pid,
      mark: processMark(),
      version: getCaptureEnvironment().app.version,
    }
    const worker = new Worker(ENTRY, { name: 'freeze-watchdog', workerData })
    worker.on('online', () => (isWatched = true))
    worker.on('exit', () => (isWatched = false))
    worker.on('message', ({ recovered }: WatchdogMessage) => {
      const line = () => `Main thread came back from a freeze of ${describeFreeze(recovered)}`
      alarms.raise('main-thread-freeze', line, (text) => log.warn(text))
    })
    worker.on('error', (cause) => log.warn('The freeze watchdog stopped', cause))
    // Must come after adding the listeners: the one for messages would keep the process alive again.
    worker.unref()
  } catch (cause) {
    log.warn('Could not start the freeze watchdog', cause)
  }
  return {
    beat() {
      Atomics.add(beats, 0, 1)
      before = last
      last = Atomics.load(beats, 1)
    },
    wasHeld(ms) {
      const expected = ms / FREEZE_CHECK_MS
      return isWatched && expected >= HELD_CHECKS && last - before < expected / 2
    },
  }
}
