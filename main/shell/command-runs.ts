import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { CommandRun } from '@tesselwick/workspace/lib/agent-tools/command-run.ts'
import type { ShellCommandResult } from './contracts.ts'
import { utf8Suffix } from './output/utf8-cuts.ts'
import { currentCall, withinCall, type CommandRunCollector, type StartedCommandRun } from '../base/turns/call-context.ts'

// Which implementation answered each command of a `bash` call, and how often it failed.

/** As many distinct runs as one call tells of. */
const MAX_ROWS = 64
const KEPT_STDERR_BYTES = 2000
/** The status of a pipeline's stage whose reader had enough: a shell reports SIGPIPE so. No failure of the stage's own. */
export const CUT_OFF_STATUS = 141

/** As much of a program's standard error as is kept: its end, where the reason stands. */
export const keptStderr = (text: string): string => utf8Suffix(text, KEPT_STDERR_BYTES)

/** The rows of one call, one for equal runs: this thread's own, and those that the shell's worker reported. */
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

/** The last failure is the one whose status and words are told. */
function addFailures(row: CommandRun, { exitCode, failed, stderr }: Pick<CommandRun, 'exitCode' | 'failed' | 'stderr'>) {
  if (!failed) return
  row.failed = (row.failed ?? 0) + failed
  if (exitCode === undefined) delete row.exitCode
  else row.exitCode = exitCode
  if (stderr === undefined) delete row.stderr
  else row.stderr = stderr
}

/** Collects what `work` runs, on every road that it takes. */
export const withCommandRuns = <Answer>(commandRuns: CommandRunCollector, work: () => Answer): Answer => withinCall({ commandRuns }, work)
export const currentCommandRuns = (): CommandRunCollector | undefined => currentCall().commandRuns
const recordCommandRun = (run: StartedCommandRun): void => currentCommandRuns()?.record(run)

/** Runs the work of one command that the app answers. Whatever process it starts is recorded under its name. */
export async function runDispatched(
  name: string,
  source: CommandRun['source'],
  work: () => Promise<ShellCommandResult>,
): Promise<ShellCommandResult> {
  // A stage of a pipeline may be settled outside the call.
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

/** Called where a process is started under a dispatched command; its row becomes the command's. */
export function recordProgramStart(program: string, sandbox: NonNullable<CommandRun['sandbox']>): void {
  const { dispatched } = currentCall()
  if (!dispatched) return
  const { name, source } = dispatched
  recordCommandRun((dispatched.row = { name, source, program, sandbox }))
}
