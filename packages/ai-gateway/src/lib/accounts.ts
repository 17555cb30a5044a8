/**
 * What windows and the main process tell each other of accounts that the person signs in to: the platform's own, and those of
 * providers whose plans can be used here.
 */

export type ChatGPTAccountStatus = {
  id: string
  label: string
  /** `plan-disabled`: signed in, with the plan's use left unchecked on the provider's page. */
  state: 'signed-in' | 'signed-out' | 'plan-disabled'
  plan?: string
}

export type GrokAccountStatus = {
  id: string
  label: string
  email?: string
  state: 'signed-in' | 'signed-out' | 'no-subscription'
  plan?: string
}
export type GrokAccountsStatus = {
  accounts: GrokAccountStatus[]
  /** While a sign-in waits: the code that the provider's page asks for. */
  pending?: { userCode: string }
}

export type ClaudeAccountStatus = (
  | { kind: 'signed-in'; email?: string; plan?: string }
  | { kind: 'signed-out'; expired?: boolean }
  /** Signed in with an API key rather than a subscription. */
  | { kind: 'not-a-plan' }
  | { kind: 'not-installed'; canInstall: boolean }
) & {
  install?: { state: 'downloading'; received: number; total: number } | { state: 'failed'; failed: string }
  /** Its own sign-in waits, at this address. */
  signingIn?: boolean
  signInLink?: string
  /** The browser came back, and the sign-in is being finished. */
  finishing?: boolean
}

/** A share of a plan that is used up, in percent, and when it begins anew. */
export type UsageWindow = { label: string; used: number; resetsAt?: string }

export type ChatGPTSignIn =
  | { outcome: 'signed-in' | 'plan-off'; account: { id: string } }
  | { outcome: 'canceled' | 'declined' }
  | { outcome: 'failed'; error: string }
export type GrokSignIn =
  | { outcome: 'signed-in'; account?: GrokAccountStatus }
  | { outcome: 'canceled' | 'declined' }
  | { outcome: 'failed'; error: string }
export type ClaudeSignIn = { error?: string; status?: ClaudeAccountStatus }
export type PlatformSignIn = 'signed-in' | 'canceled' | 'declined' | 'sign-up-refused'

/** How an attempt to connect an account ended. */
export type ConnectOutcome =
  | { kind: 'ready'; plan?: string }
  | { kind: 'canceled' | 'declined' | 'signed-out' | 'timed-out' | 'sign-up-refused' }
  /** `isForPerson`: the message says what the person can do about it. Others are for developers. */
  | { kind: 'failed'; message: string; isForPerson?: boolean }
  | { kind: 'no-plan'; plan?: string }
  | { kind: 'out-of-usage'; resetsAt?: string }
export type ConnectResult = {
  outcome: ConnectOutcome
  /** The model that became the default by it. */
  modelName?: string
}

export const PLAN_ACCOUNTS = ['chatgpt', 'claude', 'grok'] as const
export type PlanAccount = (typeof PLAN_ACCOUNTS)[number]
export type ConnectProvider = PlanAccount | 'tesselwick'

/** The accounts that stand for connections of their own, by the type of these. */
export type AccountKind = 'tesselwick' | `${PlanAccount}-account`
