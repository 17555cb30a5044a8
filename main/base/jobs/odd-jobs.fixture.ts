import { serveJobs } from './serve-jobs.ts'

// A process that serves jobs such as ours may become one day.

const ODD_JOBS = {
  nothing: async (): Promise<undefined> => undefined,
  echo: async <Value>(value: Value): Promise<Value> => value,
  /** A function does not travel. */
  unsendable: async () => () => {},
  /** Tells more than fits on the way at once, and never waits. */
  flood: async (parts: number, tell: (part: number) => void = () => {}): Promise<void> => {
    for (let part = 0; part < parts; part++) tell(part)
  },
  die: async (_: null, tell: (part: string) => void = () => {}): Promise<void> => {
    tell('last words')
    setTimeout(() => process.kill(process.pid, 'SIGKILL'), 50)
    await new Promise(() => {})
  },
}
export type OddJobs = typeof ODD_JOBS

serveJobs(ODD_JOBS)
