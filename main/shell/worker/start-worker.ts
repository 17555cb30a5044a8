import { Worker } from 'node:worker_threads'
import { portToStarter } from '../changes/keeping.ts'
import type { WithStarter } from '../changes/start-watched.ts'
import { runName } from '../processes/left/program-marks.ts'

/** In the built app, this file is next to the bundled main process. */
const ENTRY = import.meta.filename.endsWith('.ts') ? '../../shell-worker.ts' : './shell-worker.js'

/** Starts the thread in which all shells run. */
export function startBashWorker(name: string): Worker {
  // Settle the run's name first, so that programs started in the thread belong to the same run.
  runName()
  const entry = new URL(ENTRY, import.meta.url)
  // The descriptors of pipes are passed on to programs and sockets, which close them. Node.js would otherwise close them again.
  const starter = portToStarter()
  return new Worker(entry, { name, trackUnmanagedFds: false, workerData: { starter } satisfies WithStarter, transferList: [starter] })
}
