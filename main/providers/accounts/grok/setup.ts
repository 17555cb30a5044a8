import { z } from 'zod'
import { fetchServedSetup } from '../kept/served-setup.ts'
import { SafeAddressSchema } from '../kept/token-request.ts'

export const GrokSignInSetupSchema = z.object({
  issuer: SafeAddressSchema.transform((address) => address.replace(/\/+$/, '')),
  clientId: z.string().min(1),
  /** The endpoint for the codes that the person enters. By default, a path below the issuer. */
  deviceURL: SafeAddressSchema.optional(),
  scope: z.string().optional(),
  apiBaseURL: SafeAddressSchema,
  /** The endpoint for an account's subscription. */
  userURL: SafeAddressSchema,
  /** The endpoint for an account's settings, which contain the plan's familiar name. */
  settingsURL: SafeAddressSchema.optional(),
})
export type GrokSignInSetup = z.infer<typeof GrokSignInSetupSchema>

/** The values built into a release. A build without a settings address derives plan names itself. */
export const BUILT_IN_GROK_SIGN_IN_SETUP: Partial<GrokSignInSetup> = {}

export const fetchGrokSignInSetup = (signal?: AbortSignal): Promise<GrokSignInSetup | undefined> =>
  fetchServedSetup({ path: '/grok/sign-in-setup', provider: 'Grok', schema: GrokSignInSetupSchema, signal })
