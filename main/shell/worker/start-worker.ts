import { Worker } from 'node:worker_threads'
import { portToStarter } from '../changes/keeping.ts'
import type { WithStarter } from '../changes/start-watched.ts'
import { runName } from '../processes/left/program-marks.ts'

const ENTRY = new URL('../../shell-worker.ts', import.meta.url)

/** Starts the thread in which all shells run. */
export function startBashWorker(name: string): Worker {
  // Settle the run's name first, so that programs started in the thread belong to the same run.
  runName()
  // The descriptors of pipes are passed on to programs and sockets, which close them. Node.js would otherwise close them again.
  const starter = portToStarter()
  return new Worker(ENTRY, { name, trackUnmanagedFds: false, workerData: { starter } satisfies WithStarter, transferList: [starter] })
}
