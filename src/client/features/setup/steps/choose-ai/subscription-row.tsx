/*
 * Draws a card of subscriptions that can be signed in to, for both the subscriptions page and the
 * outcome page. A row just reports a click, and OtherChoices adds which provider it was.
 */
import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useCanSignInTo } from '../../../../common/providers/use-platform.ts'
import { CONNECT_NAMES } from '../../../../common/providers/connect-providers.ts'
import { SetupRow, SetupRowButton, SetupRowList } from '../../pieces/setup-row.tsx'
import { BrandTile, SubscriptionMark } from './brand-tile.tsx'
import { CONNECT_PLANS } from './subscriptions.ts'

type SubscriptionRowProps = { onSignIn: () => void; provider: PlanAccount }

const SubscriptionRow = ({ onSignIn, provider }: SubscriptionRowProps) => (
  <SetupRow
    end={
      <SetupRowButton aria-label={`Sign in to ${CONNECT_NAMES[provider]}`} onClick={onSignIn}>
        Sign in
      </SetupRowButton>
    }
    icon={
      <BrandTile size={40}>
        <SubscriptionMark provider={provider} />
      </BrandTile>
    }
    inList
    line={CONNECT_PLANS[provider]}
    title={CONNECT_NAMES[provider]}
  />
)

type OtherChoicesProps = { onConnect: (provider: PlanAccount) => void; providers: readonly PlanAccount[] }

/** Those of the subscriptions that can be used here, in one card. */
export function OtherChoices({ onConnect, providers }: OtherChoicesProps) {
  // The hook gives the test for filter() and has to run in each render, so it stays above the
  // early return. The order of providers is kept.
  const offered = providers.filter(useCanSignInTo())
  // Without this, an empty card would be drawn.
  if (!offered.length) return null
  return (
    <SetupRowList>
      {offered.map((provider) => (
        <SubscriptionRow key={provider} onSignIn={() => onConnect(provider)} provider={provider} />
      ))}
    </SetupRowList>
  )
}
