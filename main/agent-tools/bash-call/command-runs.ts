/*
 * Counts which implementation answered the commands of a call, with one row for each distinct
 * combination of name, source, program, sandbox and reason. `runDispatched` places a shared
 * `dispatched` object in the call context, and `recordProgramStart` finds it there while the work
 * runs and sets its row. A later failure is booked on that row. Recording reaches the collector
 * through the same context and does nothing if there is none.
 */
import type { CommandRun } from '@tesselwick/workspace/lib/agent-tools/command-run.ts'
import type { ShellCommandResult } from '../../shell/contracts.ts'
import { utf8Suffix } from '../../shell/output/utf8-cuts.ts'
import { currentCall, withinCall, type CommandRunCollector, type StartedCommandRun } from '../call-context.ts'

// Which implementation answered each command of a `bash` call, and how often it failed.

const MAX_ROWS = 64
const KEPT_STDERR_BYTES = 2000
/** The status of a pipeline's stage whose reader had enough: a shell reports SIGPIPE so. */
export const CUT_OFF_STATUS = 141

const identityOf = ({ name, program, reason, sandbox, source }: StartedCommandRun) =>
  JSON.stringify([name, source, program, sandbox, reason])

/** The rows of one call: this thread's own, and those that the shell's worker reported. */
export class CommandRuns implements CommandRunCollector {
  readonly #own = new Map<string, CommandRun>()
  readonly #onNewRow: (() => void) | undefined
  #remote: CommandRun[] = []

  constructor(onNewRow?: () => void) {
    this.#onNewRow = onNewRow
  }

  record(run: StartedCommandRun): void {
    // A known row keeps counting when the table is full, but a 65th distinct one is dropped, and
    // its failures with it.
    const row = this.#own.get(identityOf(run))
    if (row) row.count++
    else if (this.#own.size < MAX_ROWS) {
      this.#own.set(identityOf(run), { ...run, count: 1 })
      this.#onNewRow?.()
    }
  }

  recordFailure(run: StartedCommandRun, exitCode: number, stderr?: string): void {
    const row = this.#own.get(identityOf(run))
    if (row) addFailures(row, { failed: 1, exitCode, ...(stderr && { stderr }) })
  }

  /**
   * Replaces the earlier rows instead of adding to them, so each report has to be complete.
   */
  setRemote(rows: CommandRun[]): void {
    this.#remote = rows
  }

  rows(): CommandRun[] {
    const merged = new Map<string, CommandRun>()
    for (const row of [...this.#remote, ...this.#own.values()]) {
      const known = merged.get(identityOf(row))
      // Copies the row, because the merge below changes it and a second call must not count twice.
      // A remote count of 2 and an own count of 3 give 5.
      if (!known) merged.set(identityOf(row), { ...row })
      else {
        known.count += row.count
        // Without this check, a row that never failed would erase the error text of one that did.
        if (row.failed) addFailures(known, row)
      }
    }
    return [...merged.values()].slice(0, MAX_ROWS)
  }
}

/**
 * Failures add up, while the exit code and error text describe the latest one. Old text is deleted
 * so that it can't stand beside a newer exit code.
 */
function addFailures(row: CommandRun, { exitCode, failed = 0, stderr }: Pick<CommandRun, 'exitCode' | 'failed' | 'stderr'>) {
  row.failed = (row.failed ?? 0) + failed
  if (exitCode !== undefined) row.exitCode = exitCode
  if (stderr) row.stderr = stderr
  else delete row.stderr
}

export const withCommandRuns = <Answer>(commandRuns: CommandRunCollector, work: () => Answer): Answer => withinCall({ commandRuns }, work)
export const currentCommandRuns = (): CommandRunCollector | undefined => currentCall().commandRuns
export const recordCommandRun = (run: StartedCommandRun): void => currentCommandRuns()?.record(run)

/** Runs the work of one command that the app answers. Whatever process it starts is recorded under its name. */
export async function runDispatched(
  name: string,
  source: CommandRun['source'],
  work: () => Promise<ShellCommandResult>,
): Promise<ShellCommandResult> {
  const dispatched: NonNullable<ReturnType<typeof currentCall>['dispatched']> = { name, source }
  // Records a plain row only if no program start has set one, so a command isn't counted again
  // under its bare name.
  const ownRow = () => {
    if (!dispatched.row) recordCommandRun((dispatched.row = { name, source }))
    return dispatched.row
  }
  const noteEnd = ({ exitCode, stderr }: Pick<ShellCommandResult, 'exitCode' | 'stderr'>) => {
    const row = ownRow()
    if (exitCode !== 0 && exitCode !== CUT_OFF_STATUS)
      currentCommandRuns()?.recordFailure(row, exitCode, utf8Suffix(stderr, KEPT_STDERR_BYTES))
  }
  try {
    const result = await withinCall({ dispatched }, work)
    const { pipeHandoff } = result
    if (!pipeHandoff) {
      noteEnd(result)
      return result
    }
    // The final exit code comes only with `settle`, so the row is recorded now and a failure is
    // added then.
    ownRow()
    const settle = async () => {
      const settled = await pipeHandoff.settle()
      noteEnd(settled)
      return settled
    }
    return { ...result, pipeHandoff: { ...pipeHandoff, settle } }
  } catch (error) {
    noteEnd({ exitCode: 1, stderr: error instanceof Error ? error.message : String(error) })
    throw error
  }
}

/** Called where a process is started under a dispatched command; its row becomes the command's. */
export function recordProgramStart(program: string, sandbox: NonNullable<CommandRun['sandbox']>): void {
  const { dispatched } = currentCall()
  if (!dispatched) return
  const { name, source } = dispatched
  // Each start replaces the command's row: after two different programs there are two rows, and a
  // failure goes to the second.
  recordCommandRun((dispatched.row = { name, source, program, sandbox }))
}
