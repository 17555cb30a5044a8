import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useSignIns } from '../../../../common/providers/use-platform.ts'
import { cantSignInTo, CONNECT_NAMES } from '../../../../common/providers/connect-providers.ts'
import { SetupRow, SetupRowButton, SetupRowList } from '../../pieces/setup-row.tsx'
import { BrandTile, SubscriptionMark } from './brand-tile.tsx'
import { CONNECT_PLANS } from './subscriptions.ts'

type SubscriptionRowProps = { isPossible: boolean; onSignIn: () => void; provider: PlanAccount }

const SubscriptionRow = ({ isPossible, onSignIn, provider }: SubscriptionRowProps) => (
  <SetupRow
    end={
      isPossible && (
        <SetupRowButton aria-label={`Sign in to ${CONNECT_NAMES[provider]}`} onClick={onSignIn}>
          Sign in
        </SetupRowButton>
      )
    }
    icon={
      <BrandTile size={40}>
        <SubscriptionMark provider={provider} />
      </BrandTile>
    }
    inList
    line={isPossible ? CONNECT_PLANS[provider] : cantSignInTo(provider)}
    title={CONNECT_NAMES[provider]}
  />
)

type OtherChoicesProps = { onConnect: (provider: PlanAccount) => void; providers: readonly PlanAccount[] }

/** Subscriptions to choose from, in one card. */
export function OtherChoices({ onConnect, providers }: OtherChoicesProps) {
  const { canSignInTo, inOrder } = useSignIns()
  return (
    <SetupRowList>
      {inOrder(providers).map((provider) => (
        <SubscriptionRow isPossible={canSignInTo(provider)} key={provider} onSignIn={() => onConnect(provider)} provider={provider} />
      ))}
    </SetupRowList>
  )
}
