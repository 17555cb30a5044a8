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
import { checkGrokSubscriptions, grokRegistrations } from './grok/accounts.ts'
import { cancelGrokSignIn, liveGrokStatus, signInToGrok, signOutOfGrok } from './grok/sign-in.ts'
import { NO_WAY_BACK, wordsOf } from '../../platform/sign-in/browser-way.ts'
import { cancelOpenRouterConnection, connectOpenRouter } from './openrouter-connect.ts'

// What windows ask of the accounts whose plans can be used here. No token goes out to them.

const named = z.object({ accountId: AIProviderConfigIdSchema })
const maybeNamed = z.object({ accountId: z.string().optional() }).optional()

async function* chatGPTStatus(signal?: AbortSignal): AsyncGenerator<{ accounts: ChatGPTAccountStatus[] }, void, void> {
  await chatGPTRegistrations.readable()
  // Whoever looks at the accounts wants to see one that was signed out on another computer as that.
  for (const { id } of chatGPTRegistrations.all()) void verifyAccount(id)
  yield* liveRead({
    changes: [(onChange) => publisher.subscribe('chatgpt-account.updated', onChange)],
    read: () => ({ accounts: chatGPTAccountsStatus() }),
    signal,
  })
}

async function* grokStatus(signal?: AbortSignal): AsyncGenerator<GrokAccountsStatus, void, void> {
  await grokRegistrations.readable()
  // Whoever looks at them wants to see a plan that was taken out, or ended, since.
  checkGrokSubscriptions({ recent: true }).catch(captureFor('ai-gateway'))
  yield* liveRead({ changes: [(onChange) => publisher.subscribe('grok-account.updated', onChange)], read: liveGrokStatus, signal })
}

export const chatgptAccount = {
  signIn: procedure.input(maybeNamed).handler(({ input, signal }) => {
    const callbackPort = getAuthServerPort()
    if (callbackPort === null) return { outcome: 'failed' as const, error: NO_WAY_BACK }
    return signInWithChatGPT({ accountId: input?.accountId, callbackPort, signal })
  }),
  /** Ends the sign-in that waits: it answers "canceled". */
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
  signIn: procedure.handler(({ signal }) => signInToGrok(signal)),
  /** Ends the sign-in that waits: it answers "canceled". */
  cancelSignIn: procedure.handler(() => cancelGrokSignIn()),
  /** Never `revoked`: xAI keeps the session until it lapses. */
  signOut: procedure.input(named).handler(async ({ errors, input }) => {
    const ended = await signOutOfGrok(input.accountId).catch((error: unknown) => {
      throw toProcedureError(error, errors)
    })
    afterSignOut(input.accountId)
    return ended
  }),
  /** Asks which plan an account has, or all of them; `recent`: an answer of the last half minute will do. */
  checkSubscriptions: procedure
    .input(z.object({ accountId: z.string().optional(), recent: z.boolean().optional() }).optional())
    .handler(({ input }) => checkGrokSubscriptions(input)),
  live: { status: procedure.handler(({ signal }) => grokStatus(signal)) },
}

export function afterSignOut(id: AIProviderConfigId) {
  // Whether it was switched off is forgotten with it.
  if (disabledConnections().includes(id)) setConnectionEnabled(id, true)
  settleSoon()
}
const settleSoon = () => void settleDefaultModel().catch(captureFor('ai-gateway'))

export const accountCheck = {
  connect: procedure
    .input(z.object({ provider: z.enum(PLAN_ACCOUNTS), accountId: z.string().optional() }))
    .handler(({ input, signal }) => connectAccount(input, signal)),
}

/** OpenRouter makes a key for the app in the browser; it is kept as a connection like any other, whose id is answered. */
export const openRouterConnection = {
  connect: procedure
    .errors({ BAD_REQUEST: {} })
    .input(z.object({ displayName: z.string().optional() }).optional())
    .handler(async ({ errors, input, signal }) => {
      const displayName = input?.displayName?.trim() || undefined
      const callbackPort = getAuthServerPort()
      if (callbackPort === null) throw errors.BAD_REQUEST({ message: NO_WAY_BACK })
      // Before a key is made that could not be kept.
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
        throw errors.BAD_REQUEST({ message: wordsOf(cause, 'OpenRouter'), cause })
      } finally {
        signal?.removeEventListener('abort', cancelOpenRouterConnection)
      }
    }),
  /** Ends the connection that waits: it answers "canceled". */
  cancel: procedure.handler(() => cancelOpenRouterConnection()),
}

async function saveOpenRouterKey(apiKey: string, displayName: string | undefined) {
  const config = { type: 'openrouter' as const, apiKey, displayName }
  // OpenRouter has just made the key: there is nothing to check.
  const added = await addProviderConfig(
    { config, skipValidation: true },
    { afterAdd: settleSoon, verify: () => Promise.reject(new Error('Not asked for')) },
  )
  if (!added.ok) throw new Error(added.error.message)
  return added.value
}
