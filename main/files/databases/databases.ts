import { closedFolders } from '../../base/files/closed-folder.ts'
import { createJobProcesses, startJobProcess, type JobProcesses, type JobSettings } from '../../base/jobs/job-processes.ts'
import type { DATABASE_JOBS, DatabasePart } from './database-jobs.ts'

/** How long a view may work on its next thousand rows. */
const LIMIT_MS = 10_000
/** Counting all rows isn't worth a longer wait. */
const COUNT_MS = 2000

const ENTRY = new URL(import.meta.filename.endsWith('.ts') ? './database-process.ts' : './database-process.js', import.meta.url)
const start = () => startJobProcess(ENTRY)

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
  const countOf = (asked: Parameters<typeof DATABASE_JOBS.count>[0], until: AbortSignal) =>
    processes.run('count', asked, undefined, AbortSignal.any([until, AbortSignal.timeout(COUNT_MS)])).catch(() => undefined)

  return {
    end: processes.end,
    tables: async (file: string, signal?: AbortSignal) =>
      processes.run('tables', { copies: await closedFolders(), file }, undefined, signal),
    async *rows(given: { file: string; table: string }, signal?: AbortSignal): AsyncGenerator<TablePart, void, void> {
      const asked = { ...given, copies: await closedFolders() }
      const left = new AbortController()
      const until = signal ? AbortSignal.any([signal, left.signal]) : left.signal
      let isCut = false
      yield* new ReadableStream<DatabasePart>({
        start(stream) {
          processes
            .run('rows', asked, (part) => stream.enqueue(part), until)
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
