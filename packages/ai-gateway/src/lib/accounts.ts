/**
 * What windows and the main process exchange about accounts that the person signs in to: the platform's own, and those of providers whose
 * plans the app can use.
 */

export type ChatGPTAccountStatus = {
  id: string
  label: string
  /** `plan-disabled`: signed in, but the person left the use of their plan unchecked on the provider's page. */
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
  /** Set while a sign-in waits: the code to enter on the provider's page. */
  pending?: { userCode: string }
}

export type ClaudeAccountStatus = (
  | { kind: 'signed-in'; email?: string; plan?: string }
  | { kind: 'signed-out'; expired?: boolean }
  /** Signed in with an API key rather than a subscription. */
  | { kind: 'not-a-plan' }
  | { kind: 'not-installed'; canInstall: boolean }
  /** Claude Code couldn't be asked yet. */
  | { kind: 'unknown' }
) & {
  install?: { state: 'downloading'; received: number; total: number } | { state: 'failed'; failed: string }
  /** Claude's own sign-in is waiting for the person, at `signInLink`. */
  signingIn?: boolean
  signInLink?: string
  /** The browser has returned, and the sign-in is being completed. */
  finishing?: boolean
}

/** How much of a plan's allowance is used up, in percent, and when it resets. */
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

export type ConnectOutcome =
  | { kind: 'ready'; plan?: string }
  | { kind: 'canceled' | 'declined' | 'signed-out' | 'timed-out' | 'sign-up-refused' }
  /** `isForPerson`: the message tells the person what they can do. Other messages are for developers. */
  | { kind: 'failed'; message: string; isForPerson?: boolean }
  | { kind: 'no-plan'; plan?: string }
  | { kind: 'out-of-usage'; resetsAt?: string }
export type ConnectResult = {
  outcome: ConnectOutcome
  /** The model that became the default because of this connection. */
  modelName?: string
}

export const PLAN_ACCOUNTS = ['chatgpt', 'claude', 'grok'] as const
export type PlanAccount = (typeof PLAN_ACCOUNTS)[number]
export type ConnectProvider = PlanAccount | 'tesselwick'

/** The accounts that are connections of their own, by connection type. */
export type AccountKind = 'tesselwick' | `${PlanAccount}-account`
