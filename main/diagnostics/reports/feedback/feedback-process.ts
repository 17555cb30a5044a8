import { serveJobs } from '../../../base/jobs/serve-jobs.ts'
import { FEEDBACK_JOBS } from './feedback-jobs.ts'

serveJobs(FEEDBACK_JOBS)
