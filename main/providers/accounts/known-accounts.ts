import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'

/** For each provider, the accounts that this computer already had when the latest sign-in began. */
const atSignIn = new Map<PlanAccount, ReadonlySet<string>>()

/** Call when a sign-in begins, with the accounts whose plans the person could already use here, even if they are signed out now. */
export const noteKnownAccounts = (provider: PlanAccount, accounts: readonly { id: string }[]) =>
  void atSignIn.set(provider, new Set(accounts.map(({ id }) => id)))

/** Whether a sign-in only renewed an account, and didn't add it. */
export const wasAlreadyKnown = (provider: PlanAccount, id: string): boolean => atSignIn.get(provider)?.has(id) ?? false
