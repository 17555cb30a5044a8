/*
 * Shows the result of a sign-in that didn't give a usable AI, and the ways on from it. OutcomePage
 * picks the icon, footer and words from the outcome, then lists other subscriptions, a key and a
 * retry. It keeps no state: each choice goes to a callback, and its owner decides which page comes
 * next.
 */
import type { ConnectOutcome, PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { Clock, RotateCw, TriangleAlert } from 'lucide-react'
import { connectPageCopy } from '../../../../common/providers/connect-words.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { SetupFooter } from '../../frame/setup-footer.tsx'
import { SetupPage } from '../../setup-page.tsx'
import { BrandTile, SubscriptionMark } from './brand-tile.tsx'
import { OtherChoices } from './subscription-row.tsx'

type OutcomeLinksProps = {
  keyLabel: string
  onKey: () => void
  /** Tries the same sign-in again. */
  retry?: { busy: boolean; label: string; onClick: () => void }
}

/**
 * Leaving out retry removes the dot along with the button. While busy, the button is disabled, so
 * a second click can't start the same sign-in again.
 */
const OutcomeLinks = ({ keyLabel, onKey, retry }: OutcomeLinksProps) => (
  <div className="mt-3 flex items-center justify-center gap-1 text-xs text-muted-foreground">
    <Button className="text-muted-foreground" onClick={onKey} size="xs" type="button" variant="ghost">
      {keyLabel}
    </Button>
    {retry && (
      <>
        <span aria-hidden>·</span>
        <Button className="text-muted-foreground" disabled={retry.busy} onClick={retry.onClick} size="xs" type="button" variant="ghost">
          {retry.busy ? <Spinner className="size-3" delay={0} /> : <RotateCw size={12} />}
          {retry.label}
        </Button>
      </>
    )}
  </div>
)

type OutcomePageProps = {
  isRetrying: boolean
  onBack: () => void
  onConnect: (provider: PlanAccount) => void
  /** Continues with an account that is connected but can't answer yet. */
  onContinue: () => void
  onKey: () => void
  /**
   * May be empty or hold providers that can't be used here; OtherChoices then shows fewer rows or
   * none.
   */
  others: readonly PlanAccount[]
  outcome: ConnectOutcome
  provider: PlanAccount
}

/** Says why a subscription can't be used now, and offers every way to continue. */
export function OutcomePage({ isRetrying, onBack, onConnect, onContinue, onKey, others, outcome, provider }: OutcomePageProps) {
  // The account is connected in this case and has run out for now, so the footer offers a quiet
  // way to continue and the badge is a clock. Other outcomes get a warning badge and no next
  // button.
  const isSpent = outcome.kind === 'out-of-usage'
  return (
    <SetupPage
      align="center"
      footer={<SetupFooter next={isSpent ? 'quiet' : 'none'} onBack={onBack} onContinue={onContinue} />}
      hero={
        <BrandTile badge={isSpent ? <Clock /> : <TriangleAlert />}>
          <SubscriptionMark provider={provider} />
        </BrandTile>
      }
      {...(connectPageCopy(outcome, provider) ?? { title: '' })}
    >
      <OtherChoices onConnect={onConnect} providers={others} />
      <OutcomeLinks
        keyLabel="Use a key instead"
        onKey={onKey}
        retry={{ busy: isRetrying, label: 'Try again', onClick: () => onConnect(provider) }}
      />
    </SetupPage>
  )
}
