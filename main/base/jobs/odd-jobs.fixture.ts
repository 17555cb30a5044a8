import { serveJobs } from './serve-jobs.ts'

// Jobs that behave in every way that the app's own jobs might one day.

const ODD_JOBS = {
  nothing: async (): Promise<undefined> => undefined,
  echo: async <Value>(value: Value): Promise<Value> => value,
  /** Functions can't be sent. */
  unsendable: async () => () => {},
  /** Sends more than fits into the channel, without waiting. */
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
