/*
 * Serves the spelling jobs in a process of their own.
 */
import { serveJobs } from '../base/jobs/serve-jobs.ts'
import { SPELLING_JOBS } from './spelling-jobs.ts'

serveJobs(SPELLING_JOBS)
