import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { accountTypeOf, type SignInAccountType } from '../../../../lib/provider-connect/connect-providers.ts'

/** The subscriptions that setup offers, in their order. */
export const PLAN_PROVIDERS: readonly PlanAccount[] = ['chatgpt', 'claude', 'grok']

/** Which of a company's plans work. */
export const CONNECT_PLANS: Record<PlanAccount, string> = {
  chatgpt: 'Plus, Pro or Business',
  claude: 'Pro, Max or Team',
  grok: 'SuperGrok, or X Premium',
}

/** Whose mark stands for a subscription. */
export const SUBSCRIPTION_TYPES: Record<PlanAccount, SignInAccountType> = {
  chatgpt: accountTypeOf('chatgpt'),
  claude: accountTypeOf('claude'),
  grok: accountTypeOf('grok'),
}
