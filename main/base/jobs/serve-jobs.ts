import type { Jobs } from './job-processes.ts'

export type Asked = { job: string; input: unknown }
export type Told =
  | { started: true }
  | { part: unknown }
  /** After the last one the process is no longer used. */
  | { answer: unknown; isLast: boolean }
  | { error: { message: string; code?: string } }

/** An orderly end would wait for threads that wait for a dead disk. */
const end = () => process.kill(process.pid, 'SIGKILL')
/** Whom nobody hears any more has nothing left to do. */
const tell = (told: Told, then?: () => void) => process.send?.(told, undefined, undefined, (error) => (error ? end() : then?.()))

/** The other end of `createJobProcesses`: answers one job at a time, for as long as somebody may ask. */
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
