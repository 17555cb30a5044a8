import type { ClaudeAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { afterSignOut } from '../accounts/procedures.ts'
import { cancelClaudeSignIn, signInToClaude, submitClaudeSignInCode } from './account/sign-in.ts'
import {
  CLAUDE_ACCOUNT_ID,
  claudeAccountStatus,
  claudeAccountUsage,
  refreshClaudeAccountStatus,
  runInstall,
  signOutOfClaude,
} from './account/status.ts'

async function* liveStatus(signal?: AbortSignal): AsyncGenerator<ClaudeAccountStatus, void, void> {
  // Whoever looks wants to see a sign-in that ended meanwhile as that.
  await refreshClaudeAccountStatus()
  const changes = [(onChange: () => void) => publisher.subscribe('claude-account.updated', onChange)]
  yield* distinct(liveRead({ changes, read: claudeAccountStatus, signal }))
}

/** What windows ask of the Claude account. */
export const claudeAccount = {
  /** Answers once the sign-in has ended, however it did. */
  signIn: procedure.handler(({ signal }) => signInToClaude(signal)),
  /** For a sign-in that waits: the code that Claude's page shows on another device. Answers an `error` when it is of no use. */
  submitCode: procedure.input(z.object({ code: z.string() })).handler(({ input }) => submitClaudeSignInCode(input.code)),
  /** Ends the sign-in that waits. */
  cancelSignIn: procedure.handler(() => cancelClaudeSignIn()),
  signOut: procedure.handler(async () => {
    const status = await signOutOfClaude()
    if (status.kind !== 'signed-in') afterSignOut(CLAUDE_ACCOUNT_ID)
    return status
  }),
  /** Gets Claude Code, for the first time or again after that failed. The status tells how it goes. */
  install: procedure.handler(() => runInstall()),
  /** How much of the plan is used, by its windows. */
  usage: procedure.handler(() => claudeAccountUsage()),
  live: { status: procedure.handler(({ signal }) => liveStatus(signal)) },
}
