import type { GrokAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { AIProviderConfig, AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { KEY_STORE_NAMES } from '../../../base/keys/key-file.ts'
import { canSaveKeys } from '../../../base/keys/key-protector.ts'
import { createGrants, isDue, type RefreshOutcome } from '../kept/grant.ts'
import { createRegistrations, labelAmong, accountHolderOf, RegistrationSchema, withoutTokens } from '../kept/registrations.ts'
import { uncheckedClaimsOf, isSpent } from '../kept/token-request.ts'
import { fetchGrokSignInSetup, GrokSignInSetupSchema } from './setup.ts'
import { fetchSubscription, spellTier } from './subscription.ts'
import { postForm, TokenResponseSchema, type TokenResponse } from './tokens.ts'

const GrokRegistrationSchema = RegistrationSchema.extend({
  /** The OAuth client of the tokens and their issuer. If absent, those of the setup apply. */
  clientId: z.string().optional(),
  issuer: z.string().optional(),
  /** The subscription as xAI names it; null if there is none. Absent until xAI has answered. */
  tier: z.string().nullish(),
  tierName: z.string().optional(),
})
type GrokRegistration = z.infer<typeof GrokRegistrationSchema>

const GROK_ACCOUNT_PROVIDER_CONFIG = {
  type: 'grok-account',
  displayName: getProviderMetadata('grok-account').name,
} as const satisfies Partial<AIProviderConfig>

export const grokRegistrations = createRegistrations({
  kind: 'grok-account',
  provider: 'Grok',
  storeName: KEY_STORE_NAMES.grokAccount,
  title: 'the Grok account store',
  lost: 'its Grok sign-ins',
  registration: GrokRegistrationSchema,
  setup: GrokSignInSetupSchema,
})
const { all, currentSetup, find, saveUnlessReplaced } = grokRegistrations

export const grokGrants = createGrants(grokRegistrations, { forgetAndRevoke: async (id) => forget(id), refreshTokens })

type Identity = Pick<GrokRegistration, 'addedAt' | 'clientId' | 'id' | 'issuer' | 'subject'>

export const readClaims = (idToken: string | undefined) => {
  const { email, name, sub } = uncheckedClaimsOf(idToken)
  const text = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined)
  return { email: text(email), name: text(name), subject: text(sub) }
}

export function registrationFromTokens(tokens: TokenResponse, identity: Identity, previous?: GrokRegistration): GrokRegistration {
  const { email, name } = readClaims(tokens.id_token)
  const { addedAt, id, subject } = identity
  const [clientId, issuer] = [identity.clientId ?? previous?.clientId, identity.issuer ?? previous?.issuer]
  return {
    id,
    subject,
    addedAt,
    accessToken: tokens.access_token,
    refreshToken: tokens.refresh_token ?? previous?.refreshToken,
    expiresAt: Date.now() + (tokens.expires_in ?? 3600) * 1000,
    email: email ?? previous?.email,
    name: name ?? previous?.name,
    ...(clientId !== undefined && { clientId }),
    ...(issuer !== undefined && { issuer }),
    ...(previous?.tier !== undefined && { tier: previous.tier }),
    ...(previous?.tierName !== undefined && { tierName: previous.tierName }),
  }
}

async function refreshTokens(id: AIProviderConfigId): Promise<RefreshOutcome> {
  const spent = find(id)
  if (!spent?.refreshToken) return 'ended'
  const setup = currentSetup()
  const [clientId, issuer] = [spent.clientId ?? setup?.clientId, spent.issuer ?? setup?.issuer]
  if (!clientId || !issuer || !canSaveKeys()) return 'failed'
  try {
    const form = { client_id: clientId, grant_type: 'refresh_token', refresh_token: spent.refreshToken }
    const tokens = TokenResponseSchema.parse(await postForm(`${issuer}/token`, form))
    const now = find(id) ?? spent
    return saveUnlessReplaced({ next: registrationFromTokens(tokens, now, now), spent }) ? 'refreshed' : 'replaced'
  } catch (error) {
    if (!isSpent(error)) {
      logger.warn('Grok token refresh failed', error)
      return 'failed'
    }
    logger.warn('Grok session ended; signing in again is required')
    return saveUnlessReplaced({ next: withoutTokens(spent), spent }) ? 'ended' : 'replaced'
  }
}

/** Replaces the expired access tokens of one account, or of all, and waits until that is done. */
export const refreshExpiredGrokTokens = (accountId?: string, signal?: AbortSignal): Promise<void> =>
  grokGrants.refreshExpired(accountId, signal)

/** For how long an answer about a subscription counts as recent. */
const SUBSCRIPTION_CHECK_EVERY_MS = 30_000
const subscriptionAskedAt = new Map<string, number>()

/** Asks xAI which subscription each account has, or only the given one. */
export async function checkGrokSubscriptions({
  accountId,
  recent = false,
}: { accountId?: string | undefined; recent?: boolean | undefined } = {}) {
  const setup = currentSetup()
  if (!setup) return
  // If the computer was asleep for long, xAI would refuse the expired token.
  await refreshExpiredGrokTokens(accountId)
  const isRecent = ({ id }: GrokRegistration) =>
    performance.now() - (subscriptionAskedAt.get(id) ?? -Infinity) < SUBSCRIPTION_CHECK_EVERY_MS
  const asked = all().filter((account) => (accountId === undefined || account.id === accountId) && !(recent && isRecent(account)))
  await Promise.all(
    asked.map(async ({ accessToken, id }) => {
      if (!accessToken) return
      subscriptionAskedAt.set(id, performance.now())
      const subscription = await fetchSubscription(accessToken, setup)
      // The subscription belongs to the account, whichever token asked. If the person has signed out, the account is gone.
      const account = find(id)
      if (subscription && account) saveUnlessReplaced({ next: withSubscription(account, subscription), spent: account })
    }),
  )
}

export const withSubscription = (
  account: GrokRegistration,
  { tier, tierName = account.tierName }: Pick<GrokRegistration, 'tier' | 'tierName'>,
): GrokRegistration => ({ ...account, tier, ...(tierName !== undefined && { tierName }) })

/** xAI offers no way to end a session, so nothing is sent. */
function forget(id: string): { revoked: boolean } {
  subscriptionAskedAt.delete(id)
  const account = find(id)
  if (account) grokRegistrations.forget(account)
  return { revoked: false }
}

/** Whether the account may have a subscription. Until xAI has answered, assume that it does: its first request will tell. */
const hasSubscription = ({ tier }: Pick<GrokRegistration, 'tier'>): boolean => tier !== null

const labelFor = (registration: GrokRegistration, among: readonly GrokRegistration[]): string =>
  labelAmong(registration, among, 'Grok account')

export function accountStatus(registration: GrokRegistration, among: readonly GrokRegistration[]): GrokAccountStatus {
  const { email, id, refreshToken, tier, tierName } = registration
  return {
    id,
    label: labelFor(registration, among),
    state: refreshToken === undefined ? 'signed-out' : hasSubscription(registration) ? 'signed-in' : 'no-subscription',
    ...(email !== undefined && { email }),
    ...(tier && { plan: tierName ?? spellTier(tier) }),
  }
}

/** The accounts as connections, each with its current token. */
export function grokAccountProviderConfigs(): AIProviderConfig[] {
  const accounts = all()
  return accounts.flatMap((account) => {
    if (!account.accessToken || !hasSubscription(account)) return []
    if (isDue(account)) grokGrants.grantOf(account.id).send({ type: 'refreshDue' })
    return {
      ...GROK_ACCOUNT_PROVIDER_CONFIG,
      apiKey: account.accessToken,
      baseURL: currentSetup()?.apiBaseURL,
      cacheIdentifier: `grok-account-${account.id}`,
      id: account.id,
      displayName: accounts.length === 1 ? GROK_ACCOUNT_PROVIDER_CONFIG.displayName : labelFor(account, accounts),
    }
  })
}

export const grokAccountsStatus = (): GrokAccountStatus[] => all().map((account, _, accounts) => accountStatus(account, accounts))
export const firstGrokAccount = (): GrokAccountStatus | undefined => grokAccountsStatus().at(0)
export const grokAccountPeople = () => all().flatMap(accountHolderOf)

const RENEW_EVERY_MS = 5 * 60_000
const renewedAt = new Map<string, number>()
/** Call after a refused request. If the session was ended elsewhere, it gets no new token and is reported as ended. */
export async function verifyGrokAccount(id: string): Promise<void> {
  const account = find(id)
  if (!account || performance.now() - (renewedAt.get(id) ?? -Infinity) < RENEW_EVERY_MS) return
  renewedAt.set(id, performance.now())
  await grokGrants.renew(account.id)
}

/** xAI's endpoints may change between sign-ins, and accounts that are already signed in need the new ones. */
export async function followGrokSetup(): Promise<void> {
  if (!all().some(({ refreshToken }) => refreshToken)) return
  const setup = await fetchGrokSignInSetup()
  if (setup && canSaveKeys()) grokRegistrations.keepSetup(setup)
}
