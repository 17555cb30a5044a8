import type { ClaudeAccountStatus, UsageWindow } from '@tesselwick/ai-gateway/lib/accounts.ts'

/** What a check of the Claude account reads of it. */
export type ClaudeAccountReads = {
  /** Read afresh from the program that holds the sign-in. */
  refreshClaudeAccountStatus: () => Promise<ClaudeAccountStatus>
  claudeAccountUsage: () => Promise<readonly UsageWindow[]>
}

const without: ClaudeAccountReads = {
  refreshClaudeAccountStatus: () => Promise.resolve({ kind: 'not-installed', canInstall: false }),
  claudeAccountUsage: () => Promise.resolve([]),
}
let registered = without

/** The Claude account joins here. Answers how to leave again. */
export function registerClaudeAccountReads(reads: ClaudeAccountReads): () => void {
  registered = reads
  return () => {
    if (registered === reads) registered = without
  }
}
export const claudeAccountReads = (): ClaudeAccountReads => registered
