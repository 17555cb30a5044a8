import { createJobProcesses, startJobProcess, type JobProcesses, type JobSettings } from '../../base/jobs/job-processes.ts'
import type { DATABASE_JOBS, DatabasePart } from './database-jobs.ts'
import { createStillCopies } from './still-copies.ts'

/** How long a view may work on its next thousand rows. */
const LIMIT_MS = 10_000
/** Counting all rows isn't worth a longer wait. */
const COUNT_MS = 2000

const ENTRY = new URL('./database-process.ts', import.meta.url)
const start = () => startJobProcess(ENTRY)

type AskedTable = { file: string; table: string }
/** The last part says whether rows were left out, and how many there are if that can be found out quickly. */
export type TablePart = DatabasePart | { isCut: boolean; total?: number }

/** Reads the person's databases in separate processes, because strangers may have made them and a view may never end. */
export function createDatabases(settings: Partial<JobSettings> = {}) {
  const processes: JobProcesses<typeof DATABASE_JOBS> = createJobProcesses<typeof DATABASE_JOBS>({
    start,
    limitMs: LIMIT_MS,
    crowdedMs: 100,
    mostProcesses: 3,
    ...settings,
  })
  const still = createStillCopies()
  const countOf = ({ file, table }: AskedTable, until: AbortSignal) => {
    const inTime = AbortSignal.any([until, AbortSignal.timeout(COUNT_MS)])
    return still.read(file, (place) => processes.run('count', { ...place, table }, undefined, inTime), inTime).catch(() => undefined)
  }

  return {
    end: processes.end,
    tables: (file: string, signal?: AbortSignal) => still.read(file, (place) => processes.run('tables', place, undefined, signal), signal),
    async *rows(asked: AskedTable, signal?: AbortSignal): AsyncGenerator<TablePart, void, void> {
      const left = new AbortController()
      const until = signal ? AbortSignal.any([signal, left.signal]) : left.signal
      let isCut = false
      yield* new ReadableStream<DatabasePart>({
        start(stream) {
          const { file, table } = asked
          still
            .read(file, (place) => processes.run('rows', { ...place, table }, (part) => stream.enqueue(part), until), until)
            .then((answer) => {
              isCut = answer
              stream.close()
            })
            .catch((error: unknown) => stream.error(error))
        },
        cancel: () => left.abort(),
      })
      const total = isCut ? await countOf(asked, until) : undefined
      yield { isCut, ...(total !== undefined && { total }) }
    },
  }
}
export type Databases = ReturnType<typeof createDatabases>
