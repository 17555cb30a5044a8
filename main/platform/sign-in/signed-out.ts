import type { AccountKind } from '@tesselwick/ai-gateway/lib/accounts.ts'

export type SignedOutAccount = { providerConfigId: string; label?: string }
type Listener = (type: AccountKind, accounts: readonly SignedOutAccount[]) => void

const latest = new Map<AccountKind, readonly SignedOutAccount[]>()
let listener: Listener | undefined

/**
 * Each reader of an account's status tells here which accounts of its kind were signed out without the person asking, or that there
 * are none. The bell keeps one notice for each.
 */
export function noteSignedOut(type: AccountKind, accounts: readonly SignedOutAccount[]) {
  latest.set(type, accounts)
  listener?.(type, accounts)
}

/** The bell listens here, and hears at once what was told before it came. */
export function onSignedOut(heard: Listener) {
  listener = heard
  for (const [type, accounts] of latest) heard(type, accounts)
}

/** What was told last, of all kinds. */
export const signedOutAccounts = () =>
  Array.from(latest).flatMap(([type, accounts]) => accounts.map(({ providerConfigId }) => ({ id: providerConfigId, type })))
