/*
 * Ties the provider code to the rest of the app through a single object: the procedures it
 * answers, what it needs from elsewhere, what it supplies, and what to run as chats are removed or
 * the app's parts start and stop. It holds hardly any logic itself, since nearly every entry
 * refers to a function of another module.
 */
import { platformServices } from '../platform/services.ts'
import { getToken } from '../platform/session/session-store.ts'
import { authCallbacks } from '../platform/sign-in/callbacks.ts'
import type { Room } from '../room.ts'
import { accountCheck, chatgptAccount, grokAccount, openRouterConnection } from './accounts/procedures.ts'
import { noteConnectCheck } from './accounts/account-checks.ts'
import { chatGPTAccountProviderConfigs } from './accounts/chatgpt/accounts.ts'
import { receiveChatGPTCallback } from './accounts/chatgpt/sign-in.ts'
import { grokAccountProviderConfigs } from './accounts/grok/accounts.ts'
import { receiveOpenRouterCallback } from './accounts/openrouter-connect.ts'
import { followAccounts } from './accounts/start-accounts.ts'
import { claudeAccountProviderConfigs, claudeCodeInstall } from './claude/account/status.ts'
import { followClaudeAccount, leaveClaudeAccount } from './claude/follow-claude.ts'
import { forgetClaudeSessions } from './claude/model/language-model.ts'
import { claudeAccount } from './claude/procedures.ts'
import { accountDir } from './claude/account/installed-copy.ts'
import { accountConnections, platformConfigurations } from './configurations/account-configurations.ts'
import { systemKeys } from '../base/keys/key-protector.ts'
import { decision } from './decision/procedures.ts'
import { gateway, providerConfig } from './procedures.ts'

/**
 * Suppliers are passed as functions, not results. The base URL and token are therefore read when
 * the platform's supplier is called, not while this module loads, and the same goes for the
 * account folder when a chat is removed. `satisfies` checks the object against Room but keeps its
 * more exact type for importers.
 */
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
  needs: [noteConnectCheck, systemKeys, ...Object.values(accountConnections)],
  gives: [
    accountConnections.tesselwick.from(() => platformConfigurations({ apiBaseUrl: platformServices().apiBaseUrl(), token: getToken() })),
    accountConnections['chatgpt-account'].from(chatGPTAccountProviderConfigs),
    accountConnections['claude-account'].from(claudeAccountProviderConfigs),
    accountConnections['grok-account'].from(grokAccountProviderConfigs),
    authCallbacks.chatgpt.from(receiveChatGPTCallback),
    authCallbacks.openrouter.from(receiveOpenRouterCallback),
  ],
  holds: claudeCodeInstall,
  removedWithChat: [({ sessions }) => forgetClaudeSessions(accountDir(), sessions)],
  // Both followers start at once. The caller has to keep the returned function, since it is the
  // only way to end them.
  follows() {
    const ends = [followAccounts(), followClaudeAccount()]
    return () => ends.forEach((end) => end())
  },
  // Hands over the function without calling it, so asking for the list doesn't leave the account
  // yet.
  leaving: () => [leaveClaudeAccount],
} satisfies Room
