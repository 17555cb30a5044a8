import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { readJson } from '../../../platform/requests/read-json.ts'
import { FETCH_TIMEOUT_MS } from '../kept/served-setup.ts'
import { BUILT_IN_GROK_SIGN_IN_SETUP, type GrokSignInSetup } from './setup.ts'

const UserSchema = z.object({ subscriptionTier: z.string().nullish() })
const SettingsSchema = z.object({ subscription_tier_display: z.string() })

/** `tier`: xAI's name for the subscription, null if the account has none. `tierName`: the name for people. */
type Subscription = { tier: string | null; tierName?: string | undefined }

const askAs = (accessToken: string, address: string) =>
  fetch(address, { headers: { authorization: `Bearer ${accessToken}` }, signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) })

/** An account's subscription. Undefined if xAI doesn't say. */
export async function fetchSubscription(accessToken: string, setup: GrokSignInSetup): Promise<Subscription | undefined> {
  try {
    const response = await askAs(accessToken, setup.userURL)
    if (!response.ok) {
      await response.body?.cancel()
      logger.warn(`Couldn't read the Grok account's subscription (${response.status})`)
      return undefined
    }
    const body = await readJson(response)
    const user = typeof body === 'object' && body !== null && 'subscriptionTier' in body ? UserSchema.safeParse(body) : undefined
    if (!user?.success) {
      logger.warn("xAI's answer about the Grok plan had no subscriptionTier")
      return undefined
    }
    const tier = user.data.subscriptionTier ?? null
    return { tier, tierName: tier === null ? undefined : await tierDisplayName(accessToken, setup) }
  } catch (error) {
    logger.warn("Couldn't read the Grok account's subscription", error)
    return undefined
  }
}

/** xAI's display name for the account's plan. */
async function tierDisplayName(accessToken: string, setup: Partial<GrokSignInSetup> = {}): Promise<string | undefined> {
  const address = setup.settingsURL ?? BUILT_IN_GROK_SIGN_IN_SETUP.settingsURL
  if (!address) return undefined
  try {
    const response = await askAs(accessToken, address)
    if (response.ok) return SettingsSchema.parse(await readJson(response)).subscription_tier_display.trim() || undefined
    await response.body?.cancel()
  } catch {
    // This is only a label, and can be derived from the tier instead.
  }
  return undefined
}

/** Turns "SuperGrokHeavy" and "super_grok_heavy" into "Super Grok Heavy". */
export const spellTier = (tier: string): string =>
  tier
    .replace(/([a-z\d])(?=[A-Z])/g, '$1 ')
    .split(/[\s_-]+/)
    .filter(Boolean)
    .map((word) => word[0].toUpperCase() + (word === word.toUpperCase() ? word.slice(1).toLowerCase() : word.slice(1)))
    .join(' ')
