import type { ConnectOutcome, ConnectProvider, ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useEffect, useState, type ReactNode } from 'react'
import { useConnectFlows } from '../../../../common/providers/use-connect-flows.ts'
import type { NewConnection } from '../../../../common/providers/connect-providers.ts'
import { showConnectToast } from '../../../../common/providers/connect-button/show-connect-toast.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { AddProviderForm } from '../add-provider-form.tsx'
import { useProviderConfigs } from '../connections.ts'
import { ConnectChoices } from './choices-view.tsx'
import { ModelView } from './model-view.tsx'
import { ReturningView, waitingLineFor } from './returning-view.tsx'
import { SheetFrame, SheetHead } from './sheet-frame.tsx'
import { connectPageCopy } from '../../../../common/providers/connect-words.ts'
import { AnswerMark } from './marks.tsx'

type SheetView =
  | { kind: 'choices' | 'key' }
  | { kind: 'model'; connection: NewConnection }
  | { kind: 'answer'; outcome: ConnectOutcome; provider: ConnectProvider }

type AddProviderSheetProps = {
  /** Shown above the choices, instead of the sheet's own heading. */
  head?: ReactNode
  /** Ends once something is connected, without asking for a main model. */
  isShort?: boolean
  /** Called when the person has finished and something is connected. */
  onComplete: () => void
  /** Called as soon as something is connected, whatever the person does next. */
  onConnected?: () => void
  /** Called when the person dismisses the sheet. Without it, the sheet can't be dismissed. */
  onDone?: () => void
  /** Called when the person has signed in to the app's own account. */
  onTesselwickSignedIn: (result: ConnectResult) => void
  /** Called as an account's sign-in begins and ends. */
  onWaitingChange?: (waiting: boolean) => void
}

const PROVIDERS = ['chatgpt', 'claude', 'grok', 'tesselwick'] as const
const NONE: never[] = []
const CHOICES: SheetView = { kind: 'choices' }

/** Every way to get models: the person's accounts, the app's own account, and keys. After connecting, the person chooses a main model. */
export function AddProviderSheet({
  head,
  isShort = false,
  onComplete,
  onConnected,
  onDone,
  onTesselwickSignedIn,
  onWaitingChange,
}: AddProviderSheetProps) {
  const flows = useConnectFlows()
  const [view, setView] = useState(CHOICES)
  const providers = useProviderConfigs() ?? NONE

  const isWaiting = PROVIDERS.some((provider) => flows[provider].waiting)
  useEffect(() => onWaitingChange?.(isWaiting), [isWaiting, onWaitingChange])

  const giveUpOthers = (than?: ConnectProvider) => PROVIDERS.filter((each) => each !== than).forEach((each) => flows[each].cancel())
  const connected = (connection: NewConnection) => {
    onConnected?.()
    if (isShort) onComplete()
    else setView({ kind: 'model', connection })
  }
  const connect = async (provider: ConnectProvider) => {
    // Starting this sign-in means that the person has abandoned any other one.
    giveUpOthers(provider)
    const result = await flows[provider].start()
    if (!result || result.outcome.kind === 'canceled') return
    if (result.outcome.kind !== 'ready') return setView({ kind: 'answer', outcome: result.outcome, provider })
    if (provider === 'tesselwick') return onTesselwickSignedIn(result)
    showConnectToast(result, provider)
    connected({ kind: 'sign-in', provider })
  }

  const checked = PROVIDERS.find((provider) => flows[provider].phase === 'checking')
  if (checked) return <ReturningView line={waitingLineFor(checked, flows)} onCancel={flows[checked].cancel} provider={checked} />
  // Each view has its own frame, so that the focus moves on to the new one.
  switch (view.kind) {
    case 'choices':
      return (
        <SheetFrame
          footer={
            onDone && (
              <Button onClick={onDone} type="button" variant="outline">
                Not now
              </Button>
            )
          }
          key="choices"
        >
          {head ?? <SheetHead subtitle="Use the AI that you already have." title="Add a provider" />}
          <ConnectChoices
            flows={flows}
            onConnect={(provider) => void connect(provider)}
            onKey={() => {
              giveUpOthers()
              setView({ kind: 'key' })
            }}
          />
        </SheetFrame>
      )
    case 'key':
      return (
        <SheetFrame key="key">
          <AddProviderForm
            back={
              <Button onClick={() => setView(CHOICES)} type="button" variant="outline">
                Back
              </Button>
            }
            onSuccess={(id) => connected({ kind: 'key', providerConfigId: id })}
            providers={providers}
          />
        </SheetFrame>
      )
    case 'answer': {
      const { outcome, provider } = view
      // An account out of usage is still connected. In the short version, the surrounding page continues by itself.
      const isConnected = outcome.kind === 'out-of-usage' && provider !== 'tesselwick' && !isShort
      return (
        <AnswerView
          onBack={() => setView(CHOICES)}
          onContinue={isConnected ? () => connected({ kind: 'sign-in', provider }) : undefined}
          onRetry={() => {
            setView(CHOICES)
            void connect(provider)
          }}
          outcome={outcome}
          provider={provider}
        />
      )
    }
    case 'model':
      return <ModelView connection={view.connection} onDone={onComplete} />
  }
}

type AnswerViewProps = {
  onBack: () => void
  /** Continues with an account that is connected but can't answer yet. */
  onContinue?: () => void
  onRetry: () => void
  outcome: ConnectOutcome
  provider: ConnectProvider
}

/** Says why an account couldn't be used, and offers to try again, continue anyway or choose another one. */
const AnswerView = ({ onBack, onContinue, onRetry, outcome, provider }: AnswerViewProps) => (
  <SheetFrame
    footer={
      <>
        <Button onClick={onBack} type="button" variant="outline">
          Choose another way
        </Button>
        <Button onClick={onContinue ?? onRetry} type="button" variant="brand">
          {onContinue ? 'Keep going' : 'Try again'}
        </Button>
      </>
    }
  >
    <SheetHead mark={<AnswerMark outcome={outcome} provider={provider} />} {...(connectPageCopy(outcome, provider) ?? { title: '' })} />
  </SheetFrame>
)
