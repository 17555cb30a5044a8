import os from 'node:os'
import { createJobProcesses, startJobProcess, type JobProcesses, type JobSettings } from '../../base/jobs/job-processes.ts'
import type { PICTURE_JOBS } from './scaling/picture-jobs.ts'

/**
 * Decodes, scales and encodes pictures in separate processes. Strangers made these files, and one that hangs, uses up all memory or crashes
 * the process must only mean that there is no picture. Rejects without a `code` if the file holds no picture.
 */
export type Pictures = JobProcesses<typeof PICTURE_JOBS>

/** The largest photos of iPhones take ten seconds on a slow computer, and several times as long while others work on it. */
const LIMIT_MS = 60_000

export function createPictures(settings: Partial<JobSettings> = {}): Pictures {
  const mostProcesses = Math.max(1, Math.min(4, Math.floor(os.availableParallelism() / 2)))
  return createJobProcesses<typeof PICTURE_JOBS>({ start, limitMs: LIMIT_MS, crowdedMs: 40, mostProcesses, ...settings })
}

const ENTRY = new URL('./scaling/picture-process.ts', import.meta.url)

const start = () => startJobProcess(ENTRY)

/** Shared by all rooms. The processes start with the first picture. */
export const thesePictures = createPictures()
