import type { Jobs } from './job-processes.ts'

export type Asked = { job: string; input: unknown }
export type Told =
  | { started: true }
  | { part: unknown }
  /** `isLast` means that the process must not be used again. */
  | { answer: unknown; isLast: boolean }
  | { error: { message: string; code?: string } }

/** Kill the process, because an orderly exit would wait for threads that hang on a dead disk. */
const end = () => process.kill(process.pid, 'SIGKILL')
/** If nobody listens any more, the process ends. */
const tell = (told: Told, then?: () => void) => process.send?.(told, undefined, undefined, (error) => (error ? end() : then?.()))

/** The counterpart of `createJobProcesses`. Does one job at a time, for as long as there may be more. */
export function serveJobs(jobs: Jobs, isSpent: () => boolean = () => false): void {
  const serve = async ({ input, job }: Asked) => {
    try {
      const answer = await jobs[job](input as never, (part: unknown) => tell({ part }))
      const isLast = isSpent()
      tell({ answer, isLast }, isLast ? end : undefined)
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      tell({ error: { code, message } })
    }
  }
  process.on('message', (asked: Asked) => void serve(asked))
  process.on('disconnect', end)
  tell({ started: true })
}
