/*
 * Walks the person through connecting an AI: a list of choices, the pages for a subscription, key
 * or server, and the pages for results that need a decision. ChooseAI keeps the current page in
 * view, but a sign-in that is waiting takes its place on screen without changing it. Pages report
 * back through callbacks, and connect() turns the result of a sign-in into either the end of the
 * step or an outcome page. Each new connection passes through done(), which stores it before the
 * step continues.
 */
import type { ConnectOutcome, PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { AIProviderConfig, AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { useQuery } from '@tanstack/react-query'
import { CreditCard, KeyRound, Server, UserRound } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { type ConnectFlows, useConnectFlows } from '../../../../common/providers/use-connect-flows.ts'
import { useCanSignInTo } from '../../../../common/providers/use-platform.ts'
import type { NewConnection } from '../../../../common/providers/connect-providers.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { ExternalLink } from '../../../../common/links/external-link.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { SetupFooter } from '../../frame/setup-footer.tsx'
import { SetupPageSwitch } from '../../frame/page-switch.tsx'
import { IconWell, SetupRow, SetupRowButton, SetupRowList } from '../../pieces/setup-row.tsx'
import { SetupPage } from '../../setup-page.tsx'
import { KeyPage } from './key-page.tsx'
import { lastConnection } from './last-connection.ts'
import { OutcomePage } from './outcome-page.tsx'
import { PLAN_PROVIDERS } from './subscriptions.ts'
import { OtherChoices } from './subscription-row.tsx'
import { waitingPageCopy } from '../../../../common/providers/connect-words.ts'
import { waitingLineFor } from '../../../providers/add/sheet/returning-view.tsx'
import { ClaudeSignInCode } from '../../../../common/providers/connect-button/claude-sign-in-code.tsx'
import { takesClaudeCode } from '../../../../common/providers/connect-button/connect-button.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { BrandTile, SubscriptionMark } from './brand-tile.tsx'

/**
 * Each kind names a page and carries the data that page needs. Waiting is left out because it
 * follows from the sign-in flows, not from the view.
 */
type ChooseAIView =
  | { kind: 'choices' | 'subscriptions' | 'key' }
  | { kind: 'server'; type: AIProviderConfig['type'] }
  | { kind: 'outcome'; outcome: ConnectOutcome; provider: PlanAccount }
  | { kind: 'no-credits'; id: AIProviderConfigId }

/**
 * A sign-in moves from subscriptions at 1 through waiting at 2 to an outcome at 3, so the depth
 * given to the page switch rises all the way. The Record type makes a new kind without a depth a
 * type error.
 */
const DEPTHS: Record<ChooseAIView['kind'], number> = { choices: 0, subscriptions: 1, key: 1, server: 1, outcome: 3, 'no-credits': 2 }
const WAITING_DEPTH = 2

type ChooseAIProps = {
  /** Set if an AI is already connected, when the person returns to this step. */
  hasAI: boolean
  /** Whether this build has a platform. Signing in to most accounts needs one. */
  hasPlatform: boolean
  hold: () => void
  offerTesselwick: boolean
  onBack?: () => void
  onContinue: () => void
  start: ChooseAIView
}

export function ChooseAI({ hasAI, hasPlatform, hold, offerTesselwick, onBack, onContinue, start }: ChooseAIProps) {
  // start counts for the first render alone; a later change of the prop doesn't move the page.
  const [view, setView] = useState(start)
  /** The accounts that turned out to have no subscription. */
  const [without, setWithout] = useState<readonly PlanAccount[]>([])
  const flows = useConnectFlows()
  // connect() cancels the other flows, so one at most is expected here. If two did wait, the first
  // in the order of PLAN_PROVIDERS would be shown.
  const waiting = PLAN_PROVIDERS.find((provider) => flows[provider].waiting)

  /** Connecting something changes the facts that decide which step is shown, so hold this one first. */
  const open = (next: ChooseAIView) => {
    hold()
    setView(next)
  }
  const done = (connection: NewConnection) => {
    // Set before onContinue, because a later step reads it when it opens.
    lastConnection.current = connection
    onContinue()
  }
  // Signs in to one subscription and waits for its outcome. 'ready' ends the step, a canceled or
  // absent result leaves the view alone, and other outcomes open the outcome page. After a cancel
  // the person is thus back on the page they started from.
  const connect = async (provider: PlanAccount) => {
    hold()
    for (const other of PLAN_PROVIDERS) if (other !== provider) flows[other].cancel()
    const { outcome } = (await flows[provider].start()) ?? {}
    if (!outcome || outcome.kind === 'canceled') return
    if (outcome.kind === 'ready') return done({ kind: 'sign-in', provider })
    // Uses the updater form because this function has waited since its render, and its own copy of
    // without may be out of date. A second 'no-plan' adds the provider twice, which makes no
    // difference to the includes() check.
    if (outcome.kind === 'no-plan') setWithout((known) => [...known, provider])
    setView({ kind: 'outcome', outcome, provider })
  }
  // Leaves without as it is, so an account found to have no plan stays out of the outcome page's
  // list.
  const toChoices = () => setView({ kind: 'choices' })

  return (
    <SetupPageSwitch depth={waiting ? WAITING_DEPTH : DEPTHS[view.kind]} page={waiting ? 'waiting' : view.kind}>
      {waiting ? <WaitingPage flows={flows} onCancel={flows[waiting].cancel} provider={waiting} /> : drawn()}
    </SetupPageSwitch>
  )

  function drawn() {
    switch (view.kind) {
      case 'choices':
        return <ChoicesPage hasAI={hasAI} hasPlatform={hasPlatform} onBack={onBack} onContinue={onContinue} open={open} />
      case 'subscriptions':
        return <SubscriptionsPage offerTesselwick={offerTesselwick} onBack={toChoices} onSignIn={(provider) => void connect(provider)} />
      case 'key':
      case 'server':
        return (
          <KeyPage
            server={view.kind === 'server' ? view.type : undefined}
            onAdded={(id) => done({ kind: 'key', providerConfigId: id })}
            onBack={toChoices}
            onNoCredits={(id) => setView({ kind: 'no-credits', id })}
          />
        )
      // Leaves out the provider that was just tried and those known to have no plan. If Claude and
      // then ChatGPT end in 'no-plan', Grok alone is left in others. A provider that was out of
      // usage isn't in without, so it can be offered again.
      case 'outcome':
        return (
          <OutcomePage
            isRetrying={flows[view.provider].waiting}
            onBack={() => setView({ kind: 'subscriptions' })}
            onConnect={(provider) => void connect(provider)}
            onContinue={() => done({ kind: 'sign-in', provider: view.provider })}
            onKey={() => open({ kind: 'key' })}
            others={PLAN_PROVIDERS.filter((provider) => provider !== view.provider && !without.includes(provider))}
            outcome={view.outcome}
            provider={view.provider}
          />
        )
      // The key is already saved here. Back leaves it in place, and Continue passes on its id as
      // the new connection.
      case 'no-credits':
        return <NoCreditsPage onBack={toChoices} onContinue={() => done({ kind: 'key', providerConfigId: view.id })} />
    }
  }
}

type ChoicesPageProps = Pick<ChooseAIProps, 'hasAI' | 'hasPlatform' | 'onBack' | 'onContinue'> & { open: (view: ChooseAIView) => void }

function ChoicesPage({ hasAI, hasPlatform, onBack, onContinue, open }: ChoicesPageProps) {
  // The person may start a server elsewhere and then return to this window.
  const servers = useQuery(rpcClient.providerConfig.runningServers.queryOptions({ refetchOnWindowFocus: 'always' })).data ?? []
  // A server without models doesn't count. With LM Studio running 4 models, the row says so and
  // opens the form for that type; with none, or before the query has answered, the type falls back
  // to 'ollama'.
  const running = servers.find(({ models }) => models > 0)
  // The hook runs once per render and returns the test that some() applies. If no provider passes,
  // the account row is left out.
  const canSignIn = PLAN_PROVIDERS.some(useCanSignInTo())
  // Without a platform only some accounts are available, so this isn't the main action then.
  const account = canSignIn && (
    <SetupRow
      end={
        <SetupRowButton aria-label="Sign in to an account" onClick={() => open({ kind: 'subscriptions' })} primary={!hasAI && hasPlatform}>
          Sign in
        </SetupRowButton>
      }
      icon={<ChoiceWell icon={<UserRound />} />}
      inList
      line="With a plan you already pay for"
      title="Sign in to an account"
    />
  )
  // At most one row button is primary. With an AI connected none is, and the footer offers to
  // continue; without one, it's Sign in if there is a platform and Add key if not. 'Not now' calls
  // onContinue directly, so it stores no connection.
  return (
    <SetupPage
      align="center"
      footer={
        hasAI ? (
          <SetupFooter onBack={onBack} onContinue={onContinue} />
        ) : (
          <SetupFooter next="none" onBack={onBack} skip={{ label: 'Not now', onClick: onContinue }} />
        )
      }
      subtitle="Tesselwick works with AI you already have. One is enough to start."
      title="Connect an AI model"
    >
      <SetupRowList>
        {hasPlatform && account}
        <SetupRow
          end={
            <SetupRowButton onClick={() => open({ kind: 'key' })} primary={!hasAI && !hasPlatform}>
              Add key
            </SetupRowButton>
          }
          icon={<ChoiceWell icon={<KeyRound />} />}
          inList
          line="From an AI company that charges for what you use"
          title="Use a key"
        />
        <SetupRow
          end={
            <SetupRowButton
              aria-label="Connect a server on this computer"
              onClick={() => open({ kind: 'server', type: running?.type ?? 'ollama' })}
            >
              Connect
            </SetupRowButton>
          }
          icon={<ChoiceWell icon={<Server />} />}
          inList
          line={
            running
              ? `One is running here, with ${running.models} ${running.models === 1 ? 'model' : 'models'}`
              : 'Ollama, LM Studio and others'
          }
          title="Use a server on this computer"
        />
        {!hasPlatform && account}
      </SetupRowList>
      <p className="mt-5 text-center text-xs text-muted-foreground">You can add more, or change this, in Settings.</p>
    </SetupPage>
  )
}

const ChoiceWell = ({ icon }: { icon: ReactNode }) => <IconWell className="size-10 rounded-lg">{icon}</IconWell>

/**
 * Reached when an added OpenRouter key has a balance of zero or less. The balance isn't read again
 * here, so continuing works with or without new credits.
 */
const NoCreditsPage = ({ onBack, onContinue }: { onBack: () => void; onContinue: () => void }) => (
  <SetupPage
    align="center"
    footer={<SetupFooter next="quiet" onBack={onBack} onContinue={onContinue} />}
    hero={
      <IconWell className="size-11 rounded-xl" muted>
        <CreditCard />
      </IconWell>
    }
    subtitle="The key works. OpenRouter answers with paid models once there are credits on your account."
    title="Your OpenRouter account has no credits"
  >
    <Button asChild className="self-center" variant="outline">
      <ExternalLink href="https://openrouter.ai/settings/credits">Add credits</ExternalLink>
    </Button>
  </SetupPage>
)

type SubscriptionsPageProps = {
  /** Set if setup will offer the free Tesselwick account afterwards. */
  offerTesselwick: boolean
  onBack: () => void
  onSignIn: (provider: PlanAccount) => void
}

const SubscriptionsPage = ({ offerTesselwick, onBack, onSignIn }: SubscriptionsPageProps) => (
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

/** Shown while the person signs in in the browser, and while their subscription is being checked. */
function WaitingPage({ flows, onCancel, provider }: { flows: ConnectFlows; onCancel: () => void; provider: PlanAccount }) {
  // A download is looked for with Claude alone. The phase 'checking' comes first in the next line,
  // so the stage is then 'back' even if a download is still reported; with neither, it is
  // 'browser'.
  const isPreparing = provider === 'claude' && flows.claude.status?.install?.state === 'downloading'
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
