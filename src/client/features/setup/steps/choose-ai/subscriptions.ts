import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { accountTypeOf, type SignInAccountType } from '../../../../common/providers/connect-providers.ts'

/** The subscriptions that setup offers, in their order. */
export const PLAN_PROVIDERS: readonly PlanAccount[] = ['chatgpt', 'claude', 'grok']

/** The plans of each company that work. */
export const CONNECT_PLANS: Record<PlanAccount, string> = {
  chatgpt: 'Plus, Pro or Business',
  claude: 'Pro, Max or Team',
  grok: 'SuperGrok, or X Premium',
}

/** The account type whose logo is used for a subscription. */
export const SUBSCRIPTION_TYPES: Record<PlanAccount, SignInAccountType> = {
  chatgpt: accountTypeOf('chatgpt'),
  claude: accountTypeOf('claude'),
  grok: accountTypeOf('grok'),
}
