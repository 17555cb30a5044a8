import { serveJobs } from '../../../base/jobs/serve-jobs.ts'
import { PAGE_JOBS } from './page-jobs.ts'

serveJobs(PAGE_JOBS)
