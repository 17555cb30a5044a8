import { serveJobs } from '../../base/jobs/serve-jobs.ts'
import { LOOKS, unanswered } from './looks.ts'

// The process of `disk.ts`. It may block for as long as a disk makes it wait.

serveJobs(LOOKS, () => unanswered.looks > 0)
