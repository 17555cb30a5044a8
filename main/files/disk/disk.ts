import { createJobProcesses, startJobProcess, type JobProcesses, type JobSettings } from '../../base/jobs/job-processes.ts'
import type { LOOKS } from './looks.ts'

/**
 * Looks at the person's disks from other processes. A disk that is gone can block whoever looks at it, some for ever, and a process with a
 * blocked thread can't even end. So the main process never looks at a path before this has answered for it.
 */
export type Disk = {
  /**
   * Rejects with the file system's error, or with ETIMEDOUT if the disk doesn't answer. Parts are sent while the look is running. Abort the
   * signal to end a long look that nobody waits for any more.
   */
  look: JobProcesses<typeof LOOKS>['run']
  /** Ends the processes. Pending looks fail. */
  end: () => void
}

/** A sleeping disk needs some seconds to spin up. */
const LIMIT_MS = 15_000

export function createDisk(settings: Partial<JobSettings> = {}): Disk {
  const processes = createJobProcesses<typeof LOOKS>({ start, limitMs: LIMIT_MS, crowdedMs: 150, mostProcesses: 12, ...settings })
  return { look: processes.run, end: processes.end }
}

/** In the built app, this file is next to the bundled main process. */
const ENTRY = new URL('./disk-process.ts', import.meta.url)

/** The threads wait for links to disks that are gone. Everything else runs on the main thread, which is quicker. */
const start = () => startJobProcess(ENTRY, { env: { ...process.env, UV_THREADPOOL_SIZE: '16' } })

/** Shared by all rooms, so that only one place waits for a dead disk. Its process starts with the first look. */
export const thisDisk = createDisk()
