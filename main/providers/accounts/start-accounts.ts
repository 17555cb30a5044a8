import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { chatGPTGrants, chatGPTRegistrations, followSetup, refreshExpiredTokens, verifyAccount } from './chatgpt/accounts.ts'
import { followGrokSetup, grokGrants, grokRegistrations, refreshExpiredGrokTokens, verifyGrokAccount } from './grok/accounts.ts'

/** Settles once the account's expired token has been replaced, or can't be for now. Settles at once for any other connection. */
export async function refreshExpiredCredentials(id: AIProviderConfigId): Promise<void> {
  await Promise.all([refreshExpiredTokens(id), refreshExpiredGrokTokens(id)])
}

/** Call after a refused request, since another computer may have signed the account out. */
export function credentialsRefused(id: AIProviderConfigId) {
  void Promise.all([verifyAccount(id), verifyGrokAccount(id)]).catch(captureFor('ai-gateway'))
}

/** Keeps the accounts' tokens fresh while the workspace is open. */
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
  // Must come before the first refresh, which needs the provider's current endpoints.
  await Promise.all([followSetup(), followGrokSetup()])
  chatGPTGrants.start()
  grokGrants.start()
}
