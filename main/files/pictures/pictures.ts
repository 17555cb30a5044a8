import os from 'node:os'
import { createJobProcesses, startJobProcess, type JobProcesses, type JobSettings } from '../../base/jobs/job-processes.ts'
import type { PICTURE_JOBS } from './scaling/picture-jobs.ts'

/**
 * Decodes, scales and encodes pictures, in other processes: strangers made them, and one that takes for ever, all memory or the whole
 * process with it is no more than a picture that cannot be drawn. Rejects without a `code` where there is no picture in the file.
 */
export type Pictures = JobProcesses<typeof PICTURE_JOBS>

/** The largest photos take two seconds on a slow computer. */
const LIMIT_MS = 20_000

export function createPictures(settings: Partial<JobSettings> = {}): Pictures {
  const mostProcesses = Math.max(1, Math.min(4, Math.floor(os.availableParallelism() / 2)))
  return createJobProcesses<typeof PICTURE_JOBS>({ start, limitMs: LIMIT_MS, crowdedMs: 40, mostProcesses, ...settings })
}

const ENTRY = new URL(import.meta.filename.endsWith('.ts') ? './scaling/picture-process.ts' : './picture-process.js', import.meta.url)

const start = () => startJobProcess(ENTRY)

/** For all rooms, so that they share the processes. They start with the first picture. */
export const thesePictures = createPictures()
