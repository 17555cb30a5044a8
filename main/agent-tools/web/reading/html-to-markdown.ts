import { createJobProcesses, startJobProcess } from '../../../base/jobs/job-processes.ts'
import type { PAGE_JOBS } from './page-jobs.ts'

const ENTRY = new URL('./page-process.ts', import.meta.url)

const pages = createJobProcesses<typeof PAGE_JOBS>({
  start: () => startJobProcess(ENTRY),
  limitMs: 20_000,
  crowdedMs: 200,
  mostProcesses: 2,
})

/** Converts a page to Markdown. Rejects if the page is too large to process. */
export const htmlToMarkdown = (html: string, signal?: AbortSignal): Promise<string> => pages.run('markdown', html, undefined, signal)
