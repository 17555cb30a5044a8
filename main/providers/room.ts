import type { Room } from '../room.ts'
import { accountCheck, chatgptAccount, grokAccount, openRouterConnection } from './accounts/procedures.ts'
import { followAccounts, joinAccounts } from './accounts/start-accounts.ts'
import { followClaudeAccount, joinClaudeAccount, leaveClaudeAccount } from './claude/join-claude.ts'
import { claudeAccount } from './claude/procedures.ts'
import { decision } from './decision/procedures.ts'
import { gateway, providerConfig } from './procedures.ts'

export const providersRoom = {
  procedures: {
    accountCheck,
    chatgptAccount,
    claudeAccount,
    gateway,
    grokAccount,
    openRouterConnection,
    providerConfig,
    workspace: { decision },
  },
  starts() {
    joinAccounts()
    joinClaudeAccount()
  },
  follows() {
    const ends = [followAccounts(), followClaudeAccount()]
    return () => ends.forEach((end) => end())
  },
  leaving: () => [leaveClaudeAccount],
} satisfies Room
