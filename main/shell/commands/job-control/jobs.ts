/*
 * Builds the text that `jobs` prints for one session. The background processes come from the
 * registry, the ended ones are marked as reported, and programs left running by finished commands
 * are added after them. Both lists then feed one of three forms: JSON, bare process numbers or an
 * aligned table. The JSON form is tested first, then the numbers, so the table is what remains.
 */
import { shortDuration } from '@tesselwick/shared/duration-words.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { MAX_RUNNING_AGE_MS } from '../../processes/background/background-processes.ts'
import { shownCommand, type BackgroundProcessInfo } from '../../processes/background/process-record.ts'
import { listBackgroundProcesses, markBackgroundProcessesReported } from '../../processes/background/registry.ts'
import { firstOnes, leftOfSession } from '../../processes/left/left-of-session.ts'
import { atLeastOneSecond, stopper } from './process-words.ts'

export const JOBS_COMMAND = 'jobs'

/**
 * The output of `jobs`: the background processes, followed by programs that finished commands left running, each with its number. It tells
 * the agent about everything that has ended, so that this isn't reported again.
 */
export async function listJobs(args: readonly string[], sessionId: SessionId): Promise<string> {
  const processes = listBackgroundProcesses(sessionId)
  const ended = processes.filter(({ status }) => status !== 'running').map(({ id }) => id)
  // Done before the form is chosen, so `jobs -p` and `jobs --json` count as reporting too.
  markBackgroundProcessesReported(sessionId, ended)
  const left = firstOnes(await leftOfSession(sessionId))
  if (args.includes('--json')) {
    const programs = left.map(({ command, pid }) => ({ id: String(pid), command, status: 'running', pids: [pid] }))
    return `${JSON.stringify([...processes, ...programs], undefined, 2)}\n`
  }

  // Joins the short flags, so `-lp` and `-l -p` mean the same. `--json` doesn't match the pattern,
  // or its letters would be taken for flags.
  const flags = args.filter((argument) => /^-[a-z]+$/.test(argument)).join('')
  if (flags.includes('p'))
    return [...processes.flatMap(({ pids }) => pids), ...left.map(({ pid }) => pid)].map((pid) => `${pid}\n`).join('')
  if (!processes.length && !left.length) return 'No background processes.\n'
  const inLong = (pids: readonly number[]) => (flags.includes('l') ? [pids.join(',') || '-'] : [])
  const rows = [
    ...processes.map((process) => [
      process.id,
      ...inLong(process.pids),
      describeStatus(process),
      shortDuration(atLeastOneSecond(process.durationMs)),
      shownCommand(process.command),
    ]),
    // The program's running time is unknown, because it may have started long after its command.
    ...left.map(({ command, pid }) => [String(pid), ...inLong([pid]), 'running', '-', shownCommand(command)]),
  ]
  // `rows[0]` exists because the empty case has returned above. `inLong` adds its cell to all rows
  // or to none, so the columns line up. Ids `bg_1` and `12345` make the first column 5 wide.
  const widths = rows[0].map((_cell, column) => Math.max(...rows.map((row) => row[column].length)))
  const padded = (row: string[]) => row.map((cell, column) => (column === row.length - 1 ? cell : cell.padEnd(widths[column])))
  return rows.map((row) => `${padded(row).join('  ')}\n`).join('')
}

function describeStatus(process: BackgroundProcessInfo): string {
  const { status, exitCode } = process
  if (status === 'termination-uncertain') return 'stopping?'
  if (status === 'expired') return `stopped (${shortDuration(MAX_RUNNING_AGE_MS)} cap)`
  if (status === 'killed') return `stopped by ${stopper(process)}`
  // Compares with undefined because exit code 0 must be shown as well.
  return exitCode === undefined ? status : `${status} (${exitCode})`
}
