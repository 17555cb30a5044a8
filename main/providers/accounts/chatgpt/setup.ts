import { z } from 'zod'
import { fetchServedSetup } from '../kept/served-setup.ts'
import { SafeAddressSchema } from '../kept/token-request.ts'

export const SignInSetupSchema = z.object({
  clientId: z.string().min(1),
  /** An issuer that ID tokens may name, in addition to the one in the discovery document. */
  issuer: z.string(),
  discoveryUrl: SafeAddressSchema,
  tokenUrl: SafeAddressSchema,
  /** The base address of the API that the tokens are for. */
  resource: SafeAddressSchema,
  /** The permission to use the plan. Without it, an account has no models. */
  planScope: z.string().min(1),
})
export type SignInSetup = z.infer<typeof SignInSetupSchema>

/** The platform's current data for signing in to ChatGPT. The platform isn't told which account asks. */
export const fetchSignInSetup = (signal?: AbortSignal): Promise<SignInSetup | undefined> =>
  fetchServedSetup({ path: '/chatgpt/sign-in-setup', provider: 'ChatGPT', schema: SignInSetupSchema, signal })
