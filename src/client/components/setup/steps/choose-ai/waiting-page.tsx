/*
 * Shows that a sign-in is under way for one provider, with words that follow the state of its
 * flow. The page starts nothing: it reads flows on each render, derives a stage for the title
 * copy, and leaves stopping to onCancel. For Claude it can also show a field for a sign-in code
 * below the Cancel button.
 */
import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { ConnectFlows } from '../../../../hooks/provider-connect/use-connect-flows.ts'
import { waitingPageCopy } from '../../../../lib/provider-connect/connect-words.ts'
import { waitingLineFor } from '../../../add-provider/sheet/returning-view.tsx'
import { ClaudeSignInCode } from '../../../connect-button/claude-sign-in-code.tsx'
import { takesClaudeCode } from '../../../connect-button/connect-button.tsx'
import { Button } from '../../../ui/button.tsx'
import { Spinner } from '../../../ui/spinner.tsx'
import { SetupFooter } from '../../frame/setup-footer.tsx'
import { SetupPage } from '../../setup-page.tsx'
import { BrandTile, SubscriptionMark } from './brand-tile.tsx'

/** While the browser has the person's turn, and while their plan is tried. */
export function WaitingPage({ flows, onCancel, provider }: { flows: ConnectFlows; onCancel: () => void; provider: PlanAccount }) {
  // A download is looked for with Claude alone; for the other providers this is false.
  const isPreparing = provider === 'claude' && flows.claude.status?.install?.state === 'downloading'
  // Checking comes first: a Claude flow in phase “checking” gives “back” even if its install still
  // says “downloading”. Whatever is neither checking nor downloading counts as “browser”.
  const stage = flows[provider].phase === 'checking' ? 'back' : isPreparing ? 'preparing' : 'browser'
  return (
    <SetupPage
      align="center"
      footer={<SetupFooter next="none" />}
      hero={
        <BrandTile>
          <SubscriptionMark provider={provider} />
        </BrandTile>
      }
      {...waitingPageCopy(provider, stage)}
    >
      <p className="flex items-center justify-center gap-2 text-sm text-muted-foreground" role="status">
        <Spinner className="size-3.5" delay={0} />
        {waitingLineFor(provider, flows)}
      </p>
      <Button className="mt-5 self-center" data-way-on onClick={onCancel} type="button" variant="outline">
        Cancel
      </Button>
      {provider === 'claude' && takesClaudeCode(flows.claude) && (
        <div className="mt-6 w-full max-w-96 self-center">
          <ClaudeSignInCode link={flows.claude.status?.signInLink} />
        </div>
      )}
    </SetupPage>
  )
}
