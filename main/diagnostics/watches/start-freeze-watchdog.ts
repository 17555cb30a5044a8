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

const ENTRY = new URL(import.meta.filename.endsWith('.ts') ? './freeze-watchdog-worker.ts' : './freeze-watchdog-worker.js', import.meta.url)
/** A pause this long, without the watchdog's checks in it, was the whole process's. */
const HELD_CHECKS = 3

type Heartbeat = {
  /** The main thread runs. */
  beat: () => void
  /** Whether nothing of the process ran for most of the time between the last two beats: the computer slept. */
  wasHeld: (ms: number) => boolean
}

/** A thread of its own that notices when the main thread stops running altogether, also when that is how the app ends. */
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
    // After the listeners: the one for messages would keep the process again.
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
