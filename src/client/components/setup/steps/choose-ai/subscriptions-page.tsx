/*
 * Asks which subscription the person has and passes the chosen provider to onSignIn. The list and
 * its order come from PLAN_PROVIDERS. The page keeps no state, and its footer leads back but has
 * no way on, since choosing a row is what moves setup forward.
 */
import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { SetupFooter } from '../../frame/setup-footer.tsx'
import { SetupPage } from '../../setup-page.tsx'
import { OtherChoices } from './subscription-row.tsx'
import { PLAN_PROVIDERS } from './subscriptions.ts'

type SubscriptionsPageProps = {
  /** Setup asks about the free Tesselwick account afterwards. */
  offerTesselwick: boolean
  /**
   * Wired to the footer, apart from the rows.
   */
  onBack: () => void
  onSignIn: (provider: PlanAccount) => void
}

export const SubscriptionsPage = ({ offerTesselwick, onBack, onSignIn }: SubscriptionsPageProps) => (
  <SetupPage
    align="center"
    footer={<SetupFooter next="none" onBack={onBack} />}
    subtitle={
      offerTesselwick
        ? 'Tesselwick will use it for AI. You’ll sign in on their site, and you’ll have the option to add a free Tesselwick account after that.'
        : 'Tesselwick will use it for AI. You’ll sign in on their site.'
    }
    title="Which subscription do you have?"
  >
    <OtherChoices onConnect={onSignIn} providers={PLAN_PROVIDERS} />
  </SetupPage>
)
