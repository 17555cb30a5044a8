/*
 * Answers Claude account calls with fixed results: nothing is installed or can be, sign-in and
 * pasted codes resolve to an error text instead of rejecting, and usage is an empty list. Status
 * results share one object, so callers must not change it.
 */
import type { ClaudeAccountStatus, ClaudeSignIn, UsageWindow } from '@tesselwick/ai-gateway/lib/accounts.ts'

const status: ClaudeAccountStatus = { kind: 'not-installed', canInstall: false }

export const claudeAccountStatus = (): ClaudeAccountStatus => status
export const signInToClaude = (_signal?: AbortSignal): Promise<ClaudeSignIn> =>
  Promise.resolve({ error: "Claude Code isn't available for this computer.", status })
export const submitClaudeSignInCode = (_pasted: string): Promise<{ error?: string }> =>
  Promise.resolve({ error: 'No sign-in is waiting. Press Continue with Claude again.' })
export const cancelClaudeSignIn = (): void => {}
export const signOutOfClaude = (): Promise<ClaudeAccountStatus> => Promise.resolve(status)
export const runInstall = (): Promise<void> => Promise.resolve()
export const claudeAccountUsage = (): Promise<UsageWindow[]> => Promise.resolve([])
