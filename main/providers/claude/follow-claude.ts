import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import type { LeavingStep } from '../../room.ts'
import { installedCopy, isCurrent, removeOlderCopies } from './account/installed-copy.ts'
import { installIfGone, refreshClaudeAccountStatus, runInstall, wasSignedIn } from './account/status.ts'
import { endClaudeSessions } from './model/language-model.ts'

/** Reads the account's status when the workspace opens. Replaces a copy of Claude Code that is too old for the app, or that disappears. */
export function followClaudeAccount(): () => void {
  void (async () => {
    const { kind } = await refreshClaudeAccountStatus()
    const copy = await installedCopy()
    // If the copy is missing or too old for this build, its sign-in may still exist.
    const isInUse = copy ? kind === 'signed-in' : wasSignedIn()
    if (isInUse && !(copy && isCurrent(copy))) await runInstall()
    await removeOlderCopies()
  })().catch(captureFor('ai-gateway'))
  return publisher.subscribe('claude-account.updated', () => void installIfGone().catch(captureFor('ai-gateway')))
}

/** Ends Claude Code's processes, which write the end of their conversations before they exit. */
export const leaveClaudeAccount: LeavingStep = {
  name: 'Claude Code',
  withinMs: 4000,
  run: endClaudeSessions,
}
