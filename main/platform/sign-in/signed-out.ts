import type { AccountKind } from '@tesselwick/ai-gateway/lib/accounts.ts'

export type SignedOutAccount = { providerConfigId: string; label?: string }
type Listener = (type: AccountKind, accounts: readonly SignedOutAccount[]) => void

const latest = new Map<AccountKind, readonly SignedOutAccount[]>()
let listener: Listener | undefined

/**
 * Reports which accounts of a kind were signed out without the person asking, or that there are none. Called by whatever reads the status
 * of that kind. The bell shows one notice for each.
 */
export function noteSignedOut(type: AccountKind, accounts: readonly SignedOutAccount[]) {
  latest.set(type, accounts)
  listener?.(type, accounts)
}

/** Calls the listener with each report, starting at once with earlier ones. */
export function onSignedOut(heard: Listener) {
  listener = heard
  for (const [type, accounts] of latest) heard(type, accounts)
}

/** The latest reports of all kinds. */
export const signedOutAccounts = () =>
  Array.from(latest).flatMap(([type, accounts]) =>
    accounts.map(({ label, providerConfigId }) => ({ id: providerConfigId, type, ...(label && { label }) })),
  )
