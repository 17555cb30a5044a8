import { PLAN_ACCOUNTS, type ChatGPTAccountStatus, type GrokAccountsStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { AIProviderConfigIdSchema, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { z } from 'zod'
import { captureFor } from '../../base/capture-exception.ts'
import { liveRead } from '../../base/live-read.ts'
import { procedure, toProcedureError } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { getAuthServerPort } from '../../platform/sign-in/callbacks.ts'
import { addProviderConfig, duplicateNameMessage } from '../configurations/add-provider-config.ts'
import { disabledConnections, setConnectionEnabled, storedConnections } from '../configurations/provider-configs-store.ts'
import { settleDefaultModel } from '../default-model.ts'
import { connectAccount } from './account-checks.ts'
import { chatGPTAccountsStatus, chatGPTRegistrations, verifyAccount } from './chatgpt/accounts.ts'
import { cancelChatGPTSignIn, signInWithChatGPT, signOutOfChatGPT } from './chatgpt/sign-in.ts'
import { checkGrokSubscriptions, grokAccountsStatus, grokRegistrations } from './grok/accounts.ts'
import { cancelGrokSignIn, liveGrokStatus, signInToGrok, signOutOfGrok } from './grok/sign-in.ts'
import { noteKnownAccounts } from './known-accounts.ts'
import { NO_WAY_BACK, signInProblem } from '../../platform/sign-in/browser-way.ts'
import { cancelOpenRouterConnection, connectOpenRouter } from './openrouter-connect.ts'

// The procedures by which windows manage the accounts whose plans can be used in the app. They never return a token.

const named = z.object({ accountId: AIProviderConfigIdSchema })
const maybeNamed = z.object({ accountId: z.string().optional() }).optional()

async function* chatGPTStatus(signal?: AbortSignal): AsyncGenerator<{ accounts: ChatGPTAccountStatus[] }, void, void> {
  await chatGPTRegistrations.readable()
  // Checks the accounts when the person looks at them, since another computer may have signed them out.
  for (const { id } of chatGPTRegistrations.all()) void verifyAccount(id)
  yield* liveRead({
    changes: [(onChange) => publisher.subscribe('chatgpt-account.updated', onChange)],
    read: () => ({ accounts: chatGPTAccountsStatus() }),
    signal,
  })
}

async function* grokStatus(signal?: AbortSignal): AsyncGenerator<GrokAccountsStatus, void, void> {
  await grokRegistrations.readable()
  // Checks the plans when the person looks at them, since one may have been bought or ended.
  checkGrokSubscriptions({ recent: true }).catch(captureFor('ai-gateway'))
  yield* liveRead({ changes: [(onChange) => publisher.subscribe('grok-account.updated', onChange)], read: liveGrokStatus, signal })
}

export const chatgptAccount = {
  signIn: procedure.input(maybeNamed).handler(({ input, signal }) => {
    const callbackPort = getAuthServerPort()
    if (callbackPort === null) return { outcome: 'failed' as const, error: NO_WAY_BACK }
    noteKnownAccounts(
      'chatgpt',
      chatGPTAccountsStatus().filter(({ state }) => state !== 'plan-disabled'),
    )
    return signInWithChatGPT({ accountId: input?.accountId, callbackPort, signal })
  }),
  /** Cancels the waiting sign-in, which then returns "canceled". */
  cancelSignIn: procedure.handler(() => cancelChatGPTSignIn()),
  /** `revoked`: whether ChatGPT has ended the session too. */
  signOut: procedure.input(named).handler(async ({ errors, input }) => {
    const ended = await signOutOfChatGPT(input.accountId).catch((error: unknown) => {
      throw toProcedureError(error, errors)
    })
    afterSignOut(input.accountId)
    return ended
  }),
  live: { status: procedure.handler(({ signal }) => chatGPTStatus(signal)) },
}

export const grokAccount = {
  signIn: procedure.handler(({ signal }) => {
    noteKnownAccounts(
      'grok',
      grokAccountsStatus().filter(({ state }) => state !== 'no-subscription'),
    )
    return signInToGrok(signal)
  }),
  /** Cancels the waiting sign-in, which then returns "canceled". */
  cancelSignIn: procedure.handler(() => cancelGrokSignIn()),
  /** `revoked` is always false: xAI keeps the session until it expires. */
  signOut: procedure.input(named).handler(async ({ errors, input }) => {
    const ended = await signOutOfGrok(input.accountId).catch((error: unknown) => {
      throw toProcedureError(error, errors)
    })
    afterSignOut(input.accountId)
    return ended
  }),
  /** Asks which plan an account has, or all of them. With `recent`, an answer from the last half minute is reused. */
  checkSubscriptions: procedure
    .input(z.object({ accountId: z.string().optional(), recent: z.boolean().optional() }).optional())
    .handler(({ input }) => checkGrokSubscriptions(input)),
  live: { status: procedure.handler(({ signal }) => grokStatus(signal)) },
}

export function afterSignOut(id: AIProviderConfigId) {
  // Also forgets that the connection was turned off.
  if (disabledConnections().includes(id)) setConnectionEnabled(id, true)
  settleSoon()
}
const settleSoon = () => void settleDefaultModel().catch(captureFor('ai-gateway'))

export const accountCheck = {
  connect: procedure
    .input(z.object({ provider: z.enum(PLAN_ACCOUNTS), accountId: z.string().optional() }))
    .handler(({ input, signal }) => connectAccount(input, signal)),
}

/** Has OpenRouter create a key for the app in the browser. The key is stored as an ordinary connection, whose id is returned. */
export const openRouterConnection = {
  connect: procedure
    .errors({ BAD_REQUEST: {} })
    .input(z.object({ displayName: z.string().optional() }).optional())
    .handler(async ({ errors, input, signal }) => {
      const displayName = input?.displayName?.trim() || undefined
      const callbackPort = getAuthServerPort()
      if (callbackPort === null) throw errors.BAD_REQUEST({ message: NO_WAY_BACK })
      // Check the name first, so that no key is created that couldn't be stored.
      const refusal = duplicateNameMessage({ displayName }, storedConnections())
      if (refusal) throw errors.BAD_REQUEST({ message: refusal })
      signal?.addEventListener('abort', cancelOpenRouterConnection, { once: true })
      let id: AIProviderConfigId | undefined
      try {
        const outcome = await connectOpenRouter({
          callbackPort,
          keyLabel: displayName,
          save: async (key) => void (id = await saveOpenRouterKey(key, displayName)),
        })
        return { outcome, id }
      } catch (cause) {
        throw errors.BAD_REQUEST({ message: signInProblem(cause, 'OpenRouter'), cause })
      } finally {
        signal?.removeEventListener('abort', cancelOpenRouterConnection)
      }
    }),
  /** Cancels the waiting connection, which then returns "canceled". */
  cancel: procedure.handler(() => cancelOpenRouterConnection()),
}

async function saveOpenRouterKey(apiKey: string, displayName: string | undefined) {
  const config = { type: 'openrouter' as const, apiKey, displayName }
  // OpenRouter has just created the key, so it needn't be checked.
  const added = await addProviderConfig(
    { config, skipValidation: true },
    { afterAdd: settleSoon, verify: () => Promise.reject(new Error('Not asked for')) },
  )
  if (!added.ok) throw new Error(added.error.message)
  return added.value
}
