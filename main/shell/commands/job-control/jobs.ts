import { shortDuration } from '@tesselwick/shared/duration-words.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { MAX_RUNNING_AGE_MS } from '../../processes/background/background-processes.ts'
import type { BackgroundProcessInfo } from '../../processes/background/process-record.ts'
import { listBackgroundProcesses, markBackgroundProcessesReported } from '../../processes/background/registry.ts'
import { atLeastOneSecond, stopper } from './process-words.ts'

export const JOBS_COMMAND = 'jobs'

/** What `jobs` prints. It tells the agent of every end, so none is told again. */
export function listJobs(args: readonly string[], sessionId: SessionId): string {
  const processes = listBackgroundProcesses(sessionId)
  const ended = processes.filter(({ status }) => status !== 'running').map(({ id }) => id)
  markBackgroundProcessesReported(sessionId, ended)
  if (args.includes('--json')) return `${JSON.stringify(processes, undefined, 2)}\n`

  const flags = args.filter((argument) => /^-[a-z]+$/.test(argument)).join('')
  if (flags.includes('p')) return processes.flatMap(({ pids }) => pids.map((pid) => `${pid}\n`)).join('')
  if (!processes.length) return 'No background processes.\n'
  const rows = processes.map((process) => [
    process.id,
    ...(flags.includes('l') ? [process.pids.join(',') || '-'] : []),
    describeStatus(process),
    shortDuration(atLeastOneSecond(process.durationMs)),
    process.command,
  ])
  const widths = rows[0].map((_cell, column) => Math.max(...rows.map((row) => row[column].length)))
  const padded = (row: string[]) => row.map((cell, column) => (column === row.length - 1 ? cell : cell.padEnd(widths[column])))
  return rows.map((row) => `${padded(row).join('  ')}\n`).join('')
}

function describeStatus(process: BackgroundProcessInfo): string {
  const { status, exitCode } = process
  if (status === 'termination-uncertain') return 'stopping?'
  if (status === 'expired') return `stopped (${shortDuration(MAX_RUNNING_AGE_MS)} cap)`
  if (status === 'killed') return `stopped by ${stopper(process)}`
  return exitCode === undefined ? status : `${status} (${exitCode})`
}
