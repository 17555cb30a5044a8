import { joint } from '@tesselwick/shared/joint.ts'
import type { BrowserSkill, PageAfter } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { ToolCall } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { Removal } from '../../shell/launch/removals.ts'
import type { CallScope, ShellCommand } from '../../shell/contracts.ts'
import type { KeepOriginal } from '../../shell/file-system/original-keeping-fs.ts'

// What the agent's shell calls use of other rooms.

type OfCall = Pick<ToolCall, 'chatId' | 'messageId' | 'partId' | 'sessionId'>

/** Keeps the original contents of files before the call first writes to them. */
export const keepOriginal = joint<(call: OfCall) => KeepOriginal | undefined>('keepOriginal')

/** Returns the person's files that the session's turn has deleted since the last call, and of which no copy could be kept. */
export const deletedForGood = joint<(sessionId: SessionId) => Promise<string[]>>('deletedForGood')

/**
 * Puts what the session's commands remove into the trash if it is the person's. `wereAt` says where things were before the commands moved
 * them, so that Undo brings them back there.
 */
export const trashRemoved =
  joint<(of: OfSession) => (hostPaths: readonly string[], wereAt?: ReadonlyMap<string, string>) => Promise<Removal[]>>('trashRemoved')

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
