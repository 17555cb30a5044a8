import { captureFor } from '../../base/capture-exception.ts'
import type { LeavingStep } from '../../room.ts'
import { installedCopy, isCurrent, removeOlderCopies } from './account/installed-copy.ts'
import { refreshClaudeAccountStatus, runInstall, wasSignedIn } from './account/status.ts'
import { endClaudeSessions } from './model/language-model.ts'

/** Reads the account's status as the workspace opens, and replaces a copy of Claude Code that the app has outgrown. */
export function followClaudeAccount(): () => void {
  void (async () => {
    const { kind } = await refreshClaudeAccountStatus()
    const copy = await installedCopy()
    // One that is gone, or too old for this build, has left its sign-in behind.
    const isInUse = copy ? kind === 'signed-in' : wasSignedIn()
    if (isInUse && !(copy && isCurrent(copy))) await runInstall()
    await removeOlderCopies()
  })().catch(captureFor('ai-gateway'))
  return () => {}
}

/** Processes that are ended first write the last of their conversations. */
export const leaveClaudeAccount: LeavingStep = {
  name: 'Claude Code',
  withinMs: 4000,
  run: endClaudeSessions,
}
