import type { ProcessTable } from './process-table.ts'

/** Programs that belong together: those of one background process, or those started by finished calls. */
export type Job = {
  /** Absent for programs of finished foreground calls. */
  id?: string
  running: ReadonlySet<number>
  ended: ReadonlySet<number>
}

const MAX_ANCESTORS = 64

/** The job that a process belongs to: the job is running it, one of its programs leads the process's group, or one is an ancestor. */
export function jobOwning(pid: number, jobs: readonly Job[], table: ProcessTable | undefined): Job | undefined {
  let current = pid
  for (let step = 0; step < MAX_ANCESTORS; step++) {
    const running = jobs.find((job) => job.running.has(current))
    if (running) return running
    const row = table?.get(current)
    if (!row) return undefined
    const byGroup = row.pgid > 1 ? groupOwner(row.pgid, jobs, table) : undefined
    if (byGroup) return byGroup
    if (row.ppid <= 1 || row.ppid === current) return undefined
    current = row.ppid
  }
  return undefined
}

/** A program that has ended still counts as the leader of its group, until its number is reused by another process. */
function groupOwner(group: number, jobs: readonly Job[], table: ProcessTable | undefined) {
  return jobs.find((job) => job.running.has(group)) ?? (table?.has(group) ? undefined : jobs.find((job) => job.ended.has(group)))
}
