import type { ConnectProvider, PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'

/** The accounts' names, as the app shows them where the person connects one. */
export const CONNECT_NAMES: Record<ConnectProvider, string> = {
  chatgpt: 'ChatGPT',
  claude: 'Claude',
  grok: 'Grok',
  tesselwick: 'Tesselwick',
}

/** The types of connections that the person makes by signing in, without a key. */
export type SignInAccountType = `${PlanAccount}-account`

const CONNECT_PROVIDERS: Record<SignInAccountType, PlanAccount> = {
  'chatgpt-account': 'chatgpt',
  'claude-account': 'claude',
  'grok-account': 'grok',
}

export const isSignInAccountType = (type: string | undefined): type is SignInAccountType =>
  type !== undefined && Object.hasOwn(CONNECT_PROVIDERS, type)

export const connectProviderOf = (type: SignInAccountType): PlanAccount => CONNECT_PROVIDERS[type]
export const accountTypeOf = (provider: PlanAccount): SignInAccountType => `${provider}-account`

/** What the person has just connected, so that its models can be offered first. */
export type NewConnection = { kind: 'sign-in'; provider: PlanAccount } | { kind: 'key'; providerConfigId: AIProviderConfigId | undefined }
