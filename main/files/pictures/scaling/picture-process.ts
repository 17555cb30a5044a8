import { serveJobs } from '../../../base/jobs/serve-jobs.ts'
import { PICTURE_JOBS } from './picture-jobs.ts'

serveJobs(PICTURE_JOBS)
