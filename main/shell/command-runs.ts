import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { CommandRun } from '@tesselwick/workspace/lib/agent-tools/command-run.ts'
import type { ShellCommandResult } from './contracts.ts'
import { maskCredentials } from './output/filter-shell-output.ts'
import { utf8Suffix } from './output/utf8-cuts.ts'
import { currentCall, withinCall, type CommandRunCollector, type StartedCommandRun } from '../base/turns/call-context.ts'

// Records which implementation ran each command of a `bash` call, and how often it failed.

/** The most distinct runs to report for one call. */
const MAX_ROWS = 64
const KEPT_STDERR_BYTES = 2000
/** The exit status of a pipeline stage whose reader stopped early, which shells report as SIGPIPE. The stage itself didn't fail. */
export const CUT_OFF_STATUS = 141

/** Keeps the end of a program's standard error, where the reason is. It becomes part of the transcript. */
export const keptStderr = (text: string): string => utf8Suffix(maskCredentials(text), KEPT_STDERR_BYTES)

/** The rows of one call, with equal runs combined. Includes the runs of this thread and those reported by the shell's worker. */
export class CommandRuns implements CommandRunCollector {
  readonly #own = new Map<string, CommandRun>()
  readonly #onNewRow: (() => void) | undefined
  #remote: readonly CommandRun[] = []

  constructor(onNewRow?: () => void) {
    this.#onNewRow = onNewRow
  }

  record(run: StartedCommandRun): void {
    const key = identityOf(run)
    const row = this.#own.get(key)
    if (row) row.count++
    else if (this.#own.size < MAX_ROWS) {
      this.#own.set(key, { ...run, count: 1 })
      this.#onNewRow?.()
    }
  }

  recordFailure(run: StartedCommandRun, exitCode: number, stderr?: string): void {
    const row = this.#own.get(identityOf(run))
    if (row) addFailures(row, { failed: 1, exitCode, ...(stderr && { stderr }) })
  }

  setRemote(rows: readonly CommandRun[]): void {
    this.#remote = rows
  }

  rows(): CommandRun[] {
    const merged = new Map<string, CommandRun>()
    for (const row of [...this.#remote, ...this.#own.values()]) {
      const key = identityOf(row)
      const known = merged.get(key)
      if (known) {
        known.count += row.count
        addFailures(known, row)
      } else if (merged.size < MAX_ROWS) merged.set(key, { ...row })
    }
    return Array.from(merged.values())
  }
}

const identityOf = ({ name, program, reason, sandbox, source }: StartedCommandRun) =>
  JSON.stringify([name, source, program, sandbox, reason])

/** Keep the status and message of the last failure. */
function addFailures(row: CommandRun, { exitCode, failed, stderr }: Pick<CommandRun, 'exitCode' | 'failed' | 'stderr'>) {
  if (!failed) return
  row.failed = (row.failed ?? 0) + failed
  if (exitCode === undefined) delete row.exitCode
  else row.exitCode = exitCode
  if (stderr === undefined) delete row.stderr
  else row.stderr = stderr
}

/** Collects everything that `work` runs, including in other threads. */
export const withCommandRuns = <Answer>(commandRuns: CommandRunCollector, work: () => Answer): Answer => withinCall({ commandRuns }, work)
export const currentCommandRuns = (): CommandRunCollector | undefined => currentCall().commandRuns
const recordCommandRun = (run: StartedCommandRun): void => currentCommandRuns()?.record(run)

/** Runs one command that the app itself implements. Any process that it starts is recorded under the command's name. */
export async function runDispatched(
  name: string,
  source: CommandRun['source'],
  work: () => Promise<ShellCommandResult>,
): Promise<ShellCommandResult> {
  // Take the collector now: a pipeline stage may finish outside the call.
  const runs = currentCommandRuns()
  const dispatched: NonNullable<ReturnType<typeof currentCall>['dispatched']> = { name, source }
  const recorded = () => {
    if (!dispatched.row) runs?.record((dispatched.row = { name, source }))
    return dispatched.row ?? { name, source }
  }
  const recordEnd = ({ exitCode, stderr }: Pick<ShellCommandResult, 'exitCode' | 'stderr'>) => {
    const row = recorded()
    if (exitCode !== 0 && exitCode !== CUT_OFF_STATUS) runs?.recordFailure(row, exitCode, keptStderr(stderr))
  }

  let result: ShellCommandResult
  try {
    result = await withinCall({ dispatched }, work)
  } catch (error) {
    recordEnd({ exitCode: 1, stderr: messageOf(error) })
    throw error
  }
  const { pipeHandoff } = result
  if (!pipeHandoff) {
    recordEnd(result)
    return result
  }
  recorded()
  const settle = async () => {
    const settled = await pipeHandoff.settle()
    recordEnd(settled)
    return settled
  }
  return { ...result, pipeHandoff: { ...pipeHandoff, settle } }
}

/** Call it when a command that the app implements starts a process. The command's row then names that program. */
export function recordProgramStart(program: string, sandbox: NonNullable<CommandRun['sandbox']>): void {
  const { dispatched } = currentCall()
  if (!dispatched) return
  const { name, source } = dispatched
  recordCommandRun((dispatched.row = { name, source, program, sandbox }))
}
