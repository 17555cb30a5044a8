import type { ChatGPTAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { AIProviderConfig, AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { KEY_STORE_NAMES } from '../../../base/keys/key-file.ts'
import { canSaveKeys } from '../../../base/keys/key-protector.ts'
import { createGrants, isDue, isExpired, type RefreshOutcome } from '../kept/grant.ts'
import { createRegistrations, labelAmong, accountHolderOf, RegistrationSchema, withoutTokens } from '../kept/registrations.ts'
import { FETCH_TIMEOUT_MS } from '../kept/served-setup.ts'
import { uncheckedClaimsOf, isSpent, sendForm } from '../kept/token-request.ts'
import { openIdConfiguration } from './id-token.ts'
import { fetchSignInSetup, SignInSetupSchema } from './setup.ts'
import { postToken, type TokenResponse } from './tokens.ts'

const ChatGPTRegistrationSchema = RegistrationSchema.extend({
  clientId: z.string(),
  /** In epoch milliseconds. No refresh is requested before this time. */
  earliestRefreshAt: z.number().optional(),
  scopes: z.array(z.string()),
  /** Refresh tokens that a later sign-in replaced. Signing out ends these too. */
  formerTokens: z.array(z.string()).optional(),
})
export type ChatGPTRegistration = z.infer<typeof ChatGPTRegistrationSchema>

const CHATGPT_ACCOUNT_PROVIDER_CONFIG = {
  type: 'chatgpt-account',
  displayName: getProviderMetadata('chatgpt-account').name,
} as const satisfies Partial<AIProviderConfig>

export const chatGPTRegistrations = createRegistrations({
  kind: 'chatgpt-account',
  provider: 'ChatGPT',
  storeName: KEY_STORE_NAMES.chatgptAccount,
  title: 'the ChatGPT account store',
  lost: 'its ChatGPT sign-ins',
  registration: ChatGPTRegistrationSchema,
  setup: SignInSetupSchema,
})
const { all, currentSetup, find, saveUnlessReplaced } = chatGPTRegistrations

export const chatGPTGrants = createGrants(chatGPTRegistrations, { forgetAndRevoke, refreshTokens })
const { grantOf, settled } = chatGPTGrants

type Identity = Pick<ChatGPTRegistration, 'addedAt' | 'clientId' | 'email' | 'id' | 'name' | 'subject'>

export function registrationFromTokens(
  tokens: TokenResponse,
  { addedAt, clientId, email, id, name, subject }: Identity,
  previous?: ChatGPTRegistration,
): ChatGPTRegistration {
  return {
    id,
    subject,
    clientId,
    addedAt,
    accessToken: tokens.access_token,
    refreshToken: tokens.refresh_token ?? previous?.refreshToken,
    expiresAt: Date.now() + tokens.expires_in * 1000,
    earliestRefreshAt: tokens.earliest_refresh_at === undefined ? undefined : tokens.earliest_refresh_at * 1000,
    scopes: tokens.scope?.split(' ').filter(Boolean) ?? previous?.scopes ?? [],
    email: email ?? previous?.email,
    name: name ?? previous?.name,
    formerTokens: previous?.formerTokens,
  }
}

async function refreshTokens(id: AIProviderConfigId): Promise<RefreshOutcome> {
  const spent = find(id)
  const setup = currentSetup()
  if (!spent?.refreshToken) return 'ended'
  if ((spent.earliestRefreshAt ?? 0) > Date.now()) return 'not-yet'
  // A refresh token may work only once, so don't use it if the new one couldn't be stored.
  if (!setup || !canSaveKeys()) return 'failed'
  try {
    const form = { client_id: spent.clientId, grant_type: 'refresh_token', refresh_token: spent.refreshToken, resource: setup.resource }
    const { tokens } = await postToken(setup.tokenUrl, form)
    const next = registrationFromTokens(tokens, spent, spent)
    if (saveUnlessReplaced({ next, spent })) return 'refreshed'
    if (next.refreshToken && next.refreshToken !== spent.refreshToken) await letGo(id, spent.clientId, next.refreshToken)
    return 'replaced'
  } catch (error) {
    if (!isSpent(error)) {
      logger.warn('ChatGPT token refresh failed', error)
      return 'failed'
    }
    logger.warn('ChatGPT session ended; signing in again is required')
    return saveUnlessReplaced({ next: withoutTokens(spent), spent }) ? 'ended' : 'replaced'
  }
}

/** Ends unused tokens together with the account, or at once if the person has signed out meanwhile. */
async function letGo(id: string, clientId: string, refreshToken: string) {
  const account = find(id)
  if (!account) await revokeChatGPTTokens(clientId, [refreshToken])
  else saveUnlessReplaced({ next: withFormerToken(account, refreshToken), spent: account })
}
export const withFormerToken = (account: ChatGPTRegistration, refreshToken: string | undefined): ChatGPTRegistration =>
  refreshToken === undefined || refreshToken === account.refreshToken
    ? account
    : { ...account, formerTokens: [...(account.formerTokens ?? []), refreshToken].slice(-MAX_FORMER_TOKENS) }
const MAX_FORMER_TOKENS = 10

/** Replaces the expired access tokens of one account, or of all, and waits until that is done. */
export const refreshExpiredTokens = (accountId?: string, signal?: AbortSignal): Promise<void> =>
  chatGPTGrants.refreshExpired(accountId, signal)

const VERIFY_EVERY_MS = 5 * 60_000
const verifiedAt = new Map<string, number>()

/** Asks ChatGPT whether an account's session is still valid, since another computer may have ended it. */
export async function verifyAccount(id: string): Promise<void> {
  let account = find(id)
  if (!account?.accessToken || performance.now() - (verifiedAt.get(id) ?? -Infinity) < VERIFY_EVERY_MS) return
  verifiedAt.set(id, performance.now())
  if (isDue(account)) {
    const grant = grantOf(account.id)
    grant.send({ type: 'refreshDue' })
    await settled(grant)
    account = find(id)
  }
  const setup = currentSetup()
  if (!account?.accessToken || isExpired(account) || !setup) return
  const { accessToken } = account
  try {
    const answer = await fetch(`${setup.resource}/models`, {
      headers: { authorization: `Bearer ${accessToken}` },
      signal: AbortSignal.timeout(FETCH_TIMEOUT_MS),
    })
    await answer.body?.cancel()
    if (answer.status !== 401) return
    // By the server's clock, the token has merely expired: this computer's clock was set back since.
    if (hasLapsed(accessToken, answer.headers.get('date'))) return await chatGPTGrants.renew(account.id)
    logger.warn('ChatGPT refused a session; signing in again is required')
    if (find(id)) grantOf(account.id).send({ type: 'sessionRefused', accessToken })
  } catch (error) {
    logger.warn("Couldn't check the ChatGPT session", error)
  }
}

function hasLapsed(accessToken: string, serverDate: string | null): boolean {
  const { exp } = uncheckedClaimsOf(accessToken)
  return typeof exp === 'number' && serverDate !== null && exp * 1000 <= Date.parse(serverDate)
}

/** The claim with OpenAI's information about the account. */
const AUTH_CLAIM = 'https://api.openai.com/auth'

/** The plan's name, for labels only. Whether the plan can be used is for the provider to say. */
export function chatGPTAccountPlan(id: string): string | undefined {
  const claim = uncheckedClaimsOf(find(id)?.accessToken)[AUTH_CLAIM]
  const plan: unknown = typeof claim === 'object' && claim !== null && 'chatgpt_plan_type' in claim ? claim.chatgpt_plan_type : undefined
  return typeof plan === 'string' ? plan : undefined
}

/** Removes an account at once, then ends its session at ChatGPT. */
async function forgetAndRevoke(id: string): Promise<{ revoked: boolean }> {
  verifiedAt.delete(id)
  const account = find(id)
  if (!account) return { revoked: true }
  chatGPTRegistrations.forget(account)
  const tokens = [...(account.formerTokens ?? []), ...(account.refreshToken ? [account.refreshToken] : [])]
  return { revoked: await revokeChatGPTTokens(account.clientId, tokens) }
}

/** Ends sessions at ChatGPT. Returns false if one may continue until it expires. */
export async function revokeChatGPTTokens(clientId: string, tokens: readonly string[], setup = currentSetup()): Promise<boolean> {
  if (!tokens.length) return true
  try {
    if (!setup) return false
    const { revocation_endpoint } = await openIdConfiguration(setup.discoveryUrl)
    const answers = await Promise.all(
      tokens.map((token) => sendForm(revocation_endpoint, { client_id: clientId, token, token_type_hint: 'refresh_token' })),
    )
    await Promise.all(answers.map(async ({ body }) => body?.cancel()))
    return answers.every(({ ok }) => ok)
  } catch (error) {
    logger.warn('ChatGPT token revocation failed', error)
    return false
  }
}

const allowsPlan = ({ scopes }: ChatGPTRegistration) => {
  const planScope = currentSetup()?.planScope
  return planScope !== undefined && scopes.includes(planScope)
}

const labelFor = (account: ChatGPTRegistration, accounts = all()) => labelAmong(account, accounts, 'ChatGPT account')

/** The accounts as connections, each with its current token. */
export function chatGPTAccountProviderConfigs(): AIProviderConfig[] {
  const accounts = all()
  return accounts.flatMap((account) => {
    if (!account.accessToken || !allowsPlan(account)) return []
    if (isDue(account)) grantOf(account.id).send({ type: 'refreshDue' })
    return {
      ...CHATGPT_ACCOUNT_PROVIDER_CONFIG,
      apiKey: account.accessToken,
      baseURL: currentSetup()?.resource,
      cacheIdentifier: `chatgpt-account-${account.id}`,
      id: account.id,
      displayName: accounts.length === 1 ? CHATGPT_ACCOUNT_PROVIDER_CONFIG.displayName : labelFor(account, accounts),
    }
  })
}

export function chatGPTAccountsStatus(): ChatGPTAccountStatus[] {
  const accounts = all()
  return accounts.map((account) => {
    const plan = chatGPTAccountPlan(account.id)
    const state = !account.accessToken ? 'signed-out' : allowsPlan(account) ? 'signed-in' : 'plan-disabled'
    return { id: account.id, label: labelFor(account, accounts), state, ...(plan !== undefined && { plan }) }
  })
}
export const firstChatGPTAccount = (): ChatGPTAccountStatus | undefined => chatGPTAccountsStatus().at(0)

/** The people whose accounts are stored here. */
export const chatGPTAccountPeople = () => all().flatMap(accountHolderOf)

/** The provider's endpoints may change between sign-ins, and accounts that are already signed in need the new ones. */
export async function followSetup(): Promise<void> {
  if (!all().some(({ refreshToken }) => refreshToken)) return
  const setup = await fetchSignInSetup()
  if (setup && canSaveKeys()) chatGPTRegistrations.keepSetup(setup)
}
