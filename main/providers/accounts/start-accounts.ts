import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { chatGPTGrants, chatGPTRegistrations, followSetup, refreshExpiredTokens, verifyAccount } from './chatgpt/accounts.ts'
import { followGrokSetup, grokGrants, grokRegistrations, refreshExpiredGrokTokens, verifyGrokAccount } from './grok/accounts.ts'

/** Settles once an expired token of that account was replaced, or can't be for now; at once for any other connection. */
export async function refreshExpiredCredentials(id: AIProviderConfigId): Promise<void> {
  await Promise.all([refreshExpiredTokens(id), refreshExpiredGrokTokens(id)])
}

/** After a refused request: the account may have been signed out on another computer. */
export function credentialsRefused(id: AIProviderConfigId) {
  void Promise.all([verifyAccount(id), verifyGrokAccount(id)]).catch(captureFor('ai-gateway'))
}

/** Keeps the accounts' tokens fresh for as long as the workspace is open. */
export function followAccounts(): () => void {
  void keepFresh().catch(captureFor('ai-gateway'))
  return () => {
    for (const grants of [chatGPTGrants, grokGrants]) grants.stop()
  }
}

async function keepFresh() {
  for (const registrations of [chatGPTRegistrations, grokRegistrations]) {
    await registrations.readable()
    registrations.noteSignedOutAccounts()
  }
  // Before the first refresh: it goes where the provider's endpoints are by now.
  await Promise.all([followSetup(), followGrokSetup()])
  chatGPTGrants.start()
  grokGrants.start()
}
