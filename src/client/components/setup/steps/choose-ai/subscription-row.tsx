/*
 * Draws a card of subscriptions, one row each, with name and plans looked up by provider. A press
 * on a row's button travels up through onConnect with that row's provider; nothing here starts a
 * sign-in by itself.
 */
import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { CONNECT_NAMES } from '../../../../lib/provider-connect/connect-providers.ts'
import { SetupRow, SetupRowButton, SetupRowList } from '../../kit/setup-row.tsx'
import { BrandTile, SubscriptionMark } from './brand-tile.tsx'
import { CONNECT_PLANS } from './subscriptions.ts'

/**
 * The button's label names the provider, because several rows that all say “Sign in” would sound
 * the same to a screen reader.
 */
const SubscriptionRow = ({ onSignIn, provider }: { onSignIn: () => void; provider: PlanAccount }) => (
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

/** Subscriptions to choose from, in one card. */
export const OtherChoices = ({
  onConnect,
  providers,
}: {
  onConnect: (provider: PlanAccount) => void
  /**
   * Rows appear in the order of this list, and the provider is the key, so it must not hold
   * duplicates.
   */
  providers: readonly PlanAccount[]
}) => (
  <SetupRowList>
    {providers.map((provider) => (
      <SubscriptionRow key={provider} onSignIn={() => onConnect(provider)} provider={provider} />
    ))}
  </SetupRowList>
)
