/*
 * Serves the database jobs in a process that can end with them.
 */
import { serveJobs } from '../../base/jobs/serve-jobs.ts'
import { DATABASE_JOBS } from './database-jobs.ts'

serveJobs(DATABASE_JOBS)
