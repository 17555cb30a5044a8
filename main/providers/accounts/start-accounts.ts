import type { AIProviderConfig, AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { registerAuthCallback } from '../../platform/sign-in/callbacks.ts'
import { registerAccountConfigurations } from '../configurations/account-configurations.ts'
import { modelListReader, registerModelList, type ModelListReader } from '../model-lists/list-readers.ts'
import {
  chatGPTAccountProviderConfigs,
  chatGPTGrants,
  chatGPTRegistrations,
  followSetup,
  refreshExpiredTokens,
  verifyAccount,
} from './chatgpt/accounts.ts'
import { receiveChatGPTCallback } from './chatgpt/sign-in.ts'
import {
  followGrokSetup,
  grokAccountProviderConfigs,
  grokGrants,
  grokRegistrations,
  refreshExpiredGrokTokens,
  verifyGrokAccount,
} from './grok/accounts.ts'
import { receiveOpenRouterCallback } from './openrouter-connect.ts'

/** Settles once an expired token of that account was replaced, or can't be for now; at once for any other connection. */
export async function refreshExpiredCredentials(id: AIProviderConfigId): Promise<void> {
  await Promise.all([refreshExpiredTokens(id), refreshExpiredGrokTokens(id)])
}

/** After a refused request: the account may have been signed out on another computer. */
export function credentialsRefused(id: AIProviderConfigId) {
  void Promise.all([verifyAccount(id), verifyGrokAccount(id)]).catch(captureFor('ai-gateway'))
}

/** Has the accounts join the connections, their model lists and the server that browsers come back to. */
export function joinAccounts() {
  registerAccountConfigurations('chatgpt-account', chatGPTAccountProviderConfigs)
  registerAccountConfigurations('grok-account', grokAccountProviderConfigs)
  registerAuthCallback('chatgpt', receiveChatGPTCallback)
  registerAuthCallback('openrouter', receiveOpenRouterCallback)
  registerModelList('chatgpt-account', listedFresh('chatgpt-account', chatGPTAccountProviderConfigs))
  registerModelList('grok-account', listedFresh('grok-account', grokAccountProviderConfigs))
}

/** A list that is asked for after a long sleep waits for the next token, instead of telling the person that it can't be read. */
function listedFresh(type: 'chatgpt-account' | 'grok-account', configs: () => AIProviderConfig[]): ModelListReader {
  const read = modelListReader({ apiKey: '', cacheIdentifier: '', id: '' as AIProviderConfigId, type })
  return async (config) => {
    await refreshExpiredCredentials(config.id)
    const listed = await read(configs().find(({ id }) => id === config.id) ?? config)
    if (!listed.ok && listed.error instanceof TypedError.Fetch && listed.error.status === 401) credentialsRefused(config.id)
    return listed
  }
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
