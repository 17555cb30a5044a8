import { z } from 'zod'
import { fetchServedSetup } from '../kept/served-setup.ts'
import { SafeAddressSchema } from '../kept/token-request.ts'

export const SignInSetupSchema = z.object({
  clientId: z.string().min(1),
  /** The issuer that ID tokens may name besides the one of the discovery document. */
  issuer: z.string(),
  discoveryUrl: SafeAddressSchema,
  tokenUrl: SafeAddressSchema,
  /** The base of the API that the tokens are for. */
  resource: SafeAddressSchema,
  /** Grants the use of the plan: an account without it has no models. */
  planScope: z.string().min(1),
})
export type SignInSetup = z.infer<typeof SignInSetupSchema>

/** What the platform knows of signing in to ChatGPT right now. It does not hear whose account asks. */
export const fetchSignInSetup = (signal?: AbortSignal): Promise<SignInSetup | undefined> =>
  fetchServedSetup({ path: '/chatgpt/sign-in-setup', provider: 'ChatGPT', schema: SignInSetupSchema, signal })
