import { z } from 'zod'
import { fetchServedSetup } from '../kept/served-setup.ts'
import { SafeAddressSchema } from '../kept/token-request.ts'

export const GrokSignInSetupSchema = z.object({
  issuer: SafeAddressSchema.transform((address) => address.replace(/\/+$/, '')),
  clientId: z.string().min(1),
  /** Hands out the codes that the person enters; below the issuer where it isn't named. */
  deviceURL: SafeAddressSchema.optional(),
  scope: z.string().optional(),
  apiBaseURL: SafeAddressSchema,
  /** Answers an account's subscription. */
  userURL: SafeAddressSchema,
  /** Answers an account's settings, with the plan's name as people know it. */
  settingsURL: SafeAddressSchema.optional(),
})
export type GrokSignInSetup = z.infer<typeof GrokSignInSetupSchema>

/** What a release knows without asking. A build that names no plan address spells the plans itself. */
export const BUILT_IN_GROK_SIGN_IN_SETUP: Partial<GrokSignInSetup> = {}

export const fetchGrokSignInSetup = (signal?: AbortSignal): Promise<GrokSignInSetup | undefined> =>
  fetchServedSetup({ path: '/grok/sign-in-setup', provider: 'Grok', schema: GrokSignInSetupSchema, signal })
