import { Worker } from 'node:worker_threads'
import { runName } from '../processes/left/program-marks.ts'

/** Beside the bundled main process; in development, where its source lies. */
const ENTRY = import.meta.filename.endsWith('.ts') ? '../../shell-worker.ts' : './shell-worker.js'

/** Starts the thread in which all shells run. */
export function startBashWorker(name: string): Worker {
  // What is started in the thread belongs to the same run.
  runName()
  const entry = new URL(ENTRY, import.meta.url)
  // The descriptors of pipes pass to programs and sockets, which close them; Node.js would close them again.
  return new Worker(entry, { name, trackUnmanagedFds: false })
}
