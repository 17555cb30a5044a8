import type { ProcessTable } from './process-table.ts'

/** Programs that belong together: those of one background process, or what finished calls started. */
export type Job = {
  /** Absent for the programs of finished foreground calls. */
  id?: string
  running: ReadonlySet<number>
  ended: ReadonlySet<number>
}

const MAX_ANCESTORS = 64

/**
 * The job that a process belongs to: one that runs it, one of whose programs leads its group, or one
 * to which its parents lead back.
 */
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

/** A program that has ended keeps its group only until its number belongs to another process. */
function groupOwner(group: number, jobs: readonly Job[], table: ProcessTable | undefined) {
  return jobs.find((job) => job.running.has(group)) ?? (table?.has(group) ? undefined : jobs.find((job) => job.ended.has(group)))
}
