import type { ClaudeAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { noteKnownAccounts } from '../accounts/known-accounts.ts'
import { afterSignOut } from '../accounts/procedures.ts'
import { cancelClaudeSignIn, signInToClaude, submitClaudeSignInCode } from './account/sign-in.ts'
import {
  CLAUDE_ACCOUNT_ID,
  claudeAccountStatus,
  claudeAccountUsage,
  refreshClaudeAccountStatus,
  runInstall,
  signOutOfClaude,
  wasSignedIn,
} from './account/status.ts'

async function* liveStatus(signal?: AbortSignal): AsyncGenerator<ClaudeAccountStatus, void, void> {
  // Checks the status when the person looks at it, since the sign-in may have ended meanwhile.
  await refreshClaudeAccountStatus()
  const changes = [(onChange: () => void) => publisher.subscribe('claude-account.updated', onChange)]
  yield* distinct(liveRead({ changes, read: claudeAccountStatus, signal }))
}

/** The procedures by which windows manage the Claude account. */
export const claudeAccount = {
  /** Returns once the sign-in has ended, whatever the result. */
  signIn: procedure.handler(({ signal }) => {
    noteKnownAccounts('claude', wasSignedIn() ? [{ id: CLAUDE_ACCOUNT_ID }] : [])
    return signInToClaude(signal)
  }),
  /** Passes the code that Claude's page shows on another device to the waiting sign-in. Returns an `error` if the code doesn't work. */
  submitCode: procedure.input(z.object({ code: z.string() })).handler(({ input }) => submitClaudeSignInCode(input.code)),
  cancelSignIn: procedure.handler(() => cancelClaudeSignIn()),
  signOut: procedure.handler(async () => {
    const status = await signOutOfClaude()
    if (status.kind !== 'signed-in') afterSignOut(CLAUDE_ACCOUNT_ID)
    return status
  }),
  /** Installs Claude Code, or tries again after a failure. The status shows the progress. */
  install: procedure.handler(() => runInstall()),
  /** How much of the plan has been used, for each of its periods. */
  usage: procedure.handler(() => claudeAccountUsage()),
  live: { status: procedure.handler(({ signal }) => liveStatus(signal)) },
}
