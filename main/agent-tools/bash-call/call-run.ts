import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { HandOff } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { startBackgroundRun, type BackgroundRun } from '../../shell/processes/background/background-run.ts'
import type { ChatShell } from '../../shell/worker/shell-options.ts'
import { withinCall, type AppGuideHandOff } from '../../base/turns/call-context.ts'
import { CommandRuns, keptStderr, withCommandRuns } from '../../shell/command-runs.ts'

export type CallRunAnswer = { exitCode: number; output: string; stderr: string; commands: string[] }

/** What the commands of one call collect for its end, however deeply nested they ran. */
export type LeftBehind = {
  commandRuns: CommandRuns
  handOffs: HandOff[]
  lateHandOff: { current?: () => void }
  raisedAsks: Set<string>
  guideHandOffs: AppGuideHandOff[]
  browserFollowUp: { current?: unknown }
}

/** Starts the call's command so that it can outlive the call, and collects what it leaves behind. */
export function startCallRun({
  command,
  explanation,
  shell,
  signal: callerSignal,
  whenEnded,
}: {
  command: string
  explanation: string | undefined
  shell: ChatShell
  signal: AbortSignal
  /** Returns what its reader has to know besides the output, also if nobody waits for it any more. */
  whenEnded: () => Promise<string | undefined>
}): { handle: BackgroundRun<CallRunAnswer>; left: LeftBehind } {
  const left: LeftBehind = {
    commandRuns: new CommandRuns(),
    handOffs: [],
    lateHandOff: {},
    raisedAsks: new Set(),
    guideHandOffs: [],
    browserFollowUp: {},
  }
  const { commandRuns, ...scopes } = left

  async function run(signal: AbortSignal): Promise<CallRunAnswer> {
    try {
      // Otherwise the shell would start anyway, and a short command would finish before it notices the stop.
      signal.throwIfAborted()
      let note: string | undefined
      const { commands, exitCode, stderr, stdout } = await withCommandRuns(commandRuns, () =>
        withinCall(scopes, () => shell.exec(command, { signal })),
      ).finally(async () => {
        note = await whenEnded()
      })
      // A stopped shell still returns, but what the command did so far is not a result.
      signal.throwIfAborted()
      return { commands, exitCode, output: joined(stdout, stderr, note), stderr: keptStderr(stderr) }
    } catch (error) {
      if (signal.aborted) throw error
      const message = messageOf(error)
      return { commands: [], exitCode: 1, output: message, stderr: keptStderr(message) }
    }
  }

  return { handle: startBackgroundRun({ callerSignal, command, run, ...(explanation !== undefined && { explanation }) }), left }
}

const joined = (...texts: (string | undefined)[]) => texts.filter(Boolean).join('\n')
