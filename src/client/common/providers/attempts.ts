/*
 * Translates the main process's sign-in calls into attempts that a connect flow can run. Each
 * `run` waits for the sign-in and maps its answer to a result. The ChatGPT, Claude and Grok
 * attempts then move to `checking` and end with the result of the account check, while the Google
 * sign-in ends with its own answer. `onCancel` is a separate request that ends the sign-in in the
 * main process.
 */
import type { ConnectResult, PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { ConnectAttempt } from './connect-flow.ts'
import { rpcClient } from '../base/rpc/client.ts'

// How each account is connected: the person signs in with the browser, then a short request tests the account.

const failed = (message: string): ConnectResult => ({ outcome: { kind: 'failed', message } })
/** `message` comes from the main process, which writes it for the person. */
const refused = (message: string): ConnectResult => ({ outcome: { kind: 'failed', isForPerson: true, message } })
/**
 * The signal lets the flow abort this request when the person gives up during the check.
 */
const check = (input: { provider: PlanAccount; accountId?: string }, signal: AbortSignal) =>
  rpcClient.accountCheck.connect.call(input, { signal })

export type ChatGPTStart = { accountId?: string | undefined }

/**
 * A function, unlike the other attempts, because `unallowed` has to last from one run to the next
 * without being shared between flows.
 */
export function chatGPTAttempt(): ConnectAttempt<ChatGPTStart> {
  /** The account whose plan the person didn't tick on ChatGPT's page. Signing in to it again reopens that page. */
  let unallowed: string | undefined
  return {
    onCancel: () => rpcClient.chatgptAccount.cancelSignIn.call(),
    async run({ input, setPhase, signal }) {
      // An account that the caller names goes before the remembered one. The memory is cleared at
      // once, so it serves a single run: after `plan-off` for account `a`, a start without input
      // signs in to `a`, and the start after that names no account unless `plan-off` came back.
      const accountId = input?.accountId ?? unallowed
      unallowed = undefined
      const answer = await rpcClient.chatgptAccount.signIn.call({ ...(accountId !== undefined && { accountId }) }, { signal })
      switch (answer.outcome) {
        case 'failed':
          return refused(answer.error)
        case 'canceled':
        case 'declined':
          return { outcome: { kind: answer.outcome } }
        case 'plan-off':
          unallowed = answer.account.id
          return { outcome: { kind: 'declined' } }
        case 'signed-in':
          // Set this before the check. The flow only calls `onCancel` during `signing-in`, so a
          // late change could cancel a sign-in that is already over.
          setPhase('checking')
          return await check({ provider: 'chatgpt', accountId: answer.account.id }, signal)
      }
    },
  }
}

export const claudeAttempt: ConnectAttempt<void> = {
  onCancel: () => rpcClient.claudeAccount.cancelSignIn.call(),
  async run({ setPhase, signal }) {
    const { error, status } = await rpcClient.claudeAccount.signIn.call(undefined, { signal })
    // The order matters: an error goes first, then an account without a plan. Whatever else isn't
    // `signed-in`, including a missing status, counts as failed.
    if (error !== undefined) return refused(error)
    if (status?.kind === 'not-a-plan') return { outcome: { kind: 'no-plan' } }
    if (status?.kind !== 'signed-in') return failed('The Claude sign-in ended without finishing')
    setPhase('checking')
    return await check({ provider: 'claude' }, signal)
  },
}

export const grokAttempt: ConnectAttempt<void> = {
  onCancel: () => rpcClient.grokAccount.cancelSignIn.call(),
  async run({ setPhase, signal }) {
    const answer = await rpcClient.grokAccount.signIn.call(undefined, { signal })
    if (answer.outcome === 'failed') return refused(answer.error)
    // The remaining outcomes, such as `canceled`, already have the names that a result uses.
    if (answer.outcome !== 'signed-in') return { outcome: { kind: answer.outcome } }
    if (!answer.account) return failed('Grok signed in without an account')
    if (answer.account.state === 'no-subscription') return { outcome: { kind: 'no-plan' } }
    setPhase('checking')
    return await check({ provider: 'grok', accountId: answer.account.id }, signal)
  },
}

/** The app's own account, through Google. */
export const tesselwickAttempt: ConnectAttempt<void> = {
  onCancel: () => rpcClient.auth.cancelSignIn.call(),
  async run() {
    const answer = await rpcClient.auth.signInSocial.call()
    // Only `signed-in` needs translating, to `ready`. Other answers are used as the outcome's kind
    // unchanged.
    return { outcome: { kind: answer === 'signed-in' ? 'ready' : answer } }
  },
}
