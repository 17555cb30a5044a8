import { createJobProcesses, startJobProcess, type JobProcesses, type JobSettings } from '../../base/jobs/job-processes.ts'
import type { LOOKS } from './looks.ts'

/**
 * Looks at the person's disks, from other processes. A disk that is gone holds up whoever looks at it, some for ever, and a process
 * with such a thread cannot even end: so the main process looks at no path itself before it has answered here.
 */
export type Disk = {
  /**
   * Rejects with the file system's error, or with ETIMEDOUT when the disk does not answer. Parts are told on the way, as the look
   * finds them. The signal ends a long look that nobody waits for any more.
   */
  look: JobProcesses<typeof LOOKS>['run']
  /** Ends its processes; what they were asked fails. */
  end: () => void
}

/** A disk at rest needs some seconds to spin up. */
const LIMIT_MS = 15_000

export function createDisk(settings: Partial<JobSettings> = {}): Disk {
  const processes = createJobProcesses<typeof LOOKS>({ start, limitMs: LIMIT_MS, crowdedMs: 150, mostProcesses: 12, ...settings })
  return { look: processes.run, end: processes.end }
}

/** Beside the bundled main process; in development, where its source lies. */
const ENTRY = new URL(import.meta.filename.endsWith('.ts') ? './disk-process.ts' : './disk-process.js', import.meta.url)

/** Threads for links to disks that are gone. All else it does on its main one, which is quicker. */
const start = () => startJobProcess(ENTRY, { env: { ...process.env, UV_THREADPOOL_SIZE: '16' } })

/** For all rooms, so that they wait for a dead disk in one place. It starts with the first look. */
export const thisDisk = createDisk()
