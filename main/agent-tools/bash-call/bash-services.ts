import { joint } from '@tesselwick/shared/joint.ts'
import type { BrowserSkill, PageAfter } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { ToolCall } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import type { CallScope, ShellCommand } from '../../shell/contracts.ts'

// What the agent's shell calls use of other rooms.

type OfCall = Pick<ToolCall, 'chatId' | 'messageId' | 'partId' | 'sessionId'>

/** What an agent reads of the browser when a command goes into the background, and when such a command is refused. */
export const BROWSER_ANSWERS_IN_TURNS = 'The browser answers it only during a turn: stay with `fg`, or hand it to a task with `--job`.'

export const browserOfCalls = joint<BrowserOfCalls>('browserOfCalls')
export type BrowserOfCalls = {
  /** The `agent-browser` command of the shell. */
  command: (scope: CallScope) => ShellCommand
  /** What the model is told about that command from the start. */
  description: () => string
  /**
   * Returns what the call's browser commands left to read. A screenshot is given by its path on this computer. While the call's command is
   * still running, its pages are left alone.
   */
  follow: (
    left: unknown,
    call: OfCall & { isRunning: boolean; signal: AbortSignal },
  ) => Promise<{ pageAfter?: PageAfter; screenshot?: string }>
  /** The call's output in the form that the model reads. */
  outputOf: (left: unknown, output: string) => string
  /** The instructions that come with a session's first browser command. */
  guide: () => Promise<Omit<BrowserSkill, 'earlier'> | undefined>
}
