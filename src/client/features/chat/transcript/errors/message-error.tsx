import { type ReactNode, useState } from 'react'
import type { MessageError as FailedWith } from '@tesselwick/workspace/lib/session-message/message.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { isConcurrencyRefusal, type ErrorDraws } from '@tesselwick/workspace/lib/transcript/error-outcome.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { WifiOff } from 'lucide-react'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { onDemand } from '../../../../kit/tools/on-demand.ts'
import { isSignInAccountType } from '../../../../common/providers/connect-providers.ts'
import { useReleaseAutoScroll } from '../../../../kit/tools/transcript-scroll.ts'
import { WordsWithCommands } from '../../../providers/add/words-with-commands.tsx'
import { late } from '../../../../kit/ui/late.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { WarningMark } from '../../../../kit/ui/warning-mark.tsx'
import { useTranscriptActions } from '../turn/actions-context.ts'
import { describeFailure, isRetryable, providerSentence } from './describe-failure.ts'
import { errorActions } from './error-actions.ts'
import { useErrorServices } from './error-services.ts'
import { useHeldUpTurn } from './use-held-up-turn.ts'
import { ShimmerSweep } from '../../../../kit/ui/shimmer-sweep.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'

const ErrorDetails = late(async () => (await import('./error-details.tsx')).ErrorDetails)

const REPORT_TITLE_CHARS = 300
const useListedModels = onDemand(() => import('./listed-model-instead.ts'))
const useAccountStops = onDemand(() => import('../../../../common/providers/plan-account-stop.ts'))

type MessageErrorProps = {
  chatId?: string
  message: TranscriptMessage
  draws?: ErrorDraws
  /** The person hasn't written since, so the failed turn can still be repeated. */
  isLast?: boolean
}

/** A failed reply: what went wrong, what helps, and what to do next. */
export function MessageError(props: MessageErrorProps) {
  const { draws = 'card', message } = props
  const { error } = message.metadata
  if (!error || draws === 'none' || draws === 'nothing') return null
  return <FailedReply {...props} draws={draws} error={error} />
}

type FailedReplyProps = MessageErrorProps & { draws: 'card' | 'online-retry'; error: FailedWith }

function FailedReply({ chatId, draws, error, isLast = true, message }: FailedReplyProps) {
  const actions = useTranscriptActions()
  const heldUp = useHeldUpTurn(chatId, message.id)
  // While it is tried again, the next reply is there already.
  if (heldUp.state && (isLast || draws === 'online-retry')) return <OnlineRetryNotice leave={heldUp.leave} state={heldUp.state} />
  // The agent is still trying, so this line stays between its attempts too.
  if (actions?.isRunning && isConcurrencyRefusal(message.metadata)) return <WaitingForCapacityLine />
  if (draws === 'online-retry') return null
  // The agent retries such a failure by itself, and the card would appear and disappear with each attempt.
  if (isLast && actions?.isRunning && isRetryable(error)) return null
  return <ErrorCard chatId={chatId} error={error} isLast={isLast} message={message} />
}

function ErrorCard({ chatId, error, isLast, message }: Omit<FailedReplyProps, 'draws'>) {
  const [isOpen, setOpen] = useState(false)
  const releaseAutoScroll = useReleaseAutoScroll()
  const actions = useTranscriptActions()
  const { logIn, openProviderSettings, openSite, signInAgain } = useErrorServices()
  const model = message.metadata.aiGatewayModel
  const provider = model?.params?.provider ?? message.metadata.providerAsked
  const { detail, summary } = describeFailure(error, { provider, providerName: model?.providerName })
  // The description of an account's limit is complete, so the provider's own message is left out.
  const stops = useAccountStops(isSignInAccountType(provider))
  const stop = stops?.planAccountStop(message)
  const { createdAt, endedAt, finishedAt } = message.metadata
  const said = stop ? undefined : providerSentence(error)
  // Offer actions only while they can help: not during the agent's own retries, and not for an older failure.
  const canHelp = Boolean(isLast) && !actions?.isRunning
  const models = useListedModels(canHelp)
  const offered = canHelp
    ? errorActions({
        ...error,
        provider,
        logIn,
        openSite,
        openProviderSettings: openProviderSettings && (() => openProviderSettings(model?.params?.providerConfigId)),
        chooseModel: actions?.onChooseModel,
        onModelChange: actions?.onModelChange,
        onRunAgain: actions?.onRunAgain,
        signIn: provider === undefined ? undefined : signInAgain?.(provider, model?.params?.providerConfigId),
        switchTo: models?.listedModelInstead(model?.uri),
      })
    : []
  return (
    <div className="flex gap-2" data-slot="message-error" role="group">
      <span className="grid size-5 shrink-0 place-items-center pt-0.5">
        <WarningMark />
      </span>
      <div className="flex min-w-0 flex-1 flex-col gap-2">
        <div className="text-base select-text">
          <p className="font-medium">{stops && stop ? stops.planAccountStopLine(stop, finishedAt ?? endedAt ?? createdAt) : summary}</p>
          {canHelp && !stop && (
            <div className="text-soft-foreground">
              <WordsWithCommands text={detail} />
            </div>
          )}
          {error.kind === 'api-call' && said && said !== summary && (
            <p className="line-clamp-3 pt-0.5 text-xs wrap-anywhere text-muted-foreground">“{said}”</p>
          )}
        </div>
        <div className="flex flex-wrap items-center gap-2">
          {offered.map(({ label, run }, index) => (
            <Button
              key={label}
              // Ignore the second click of a double click, or the agent would answer twice.
              onClick={({ detail: clicks }) => clicks < 2 && run()}
              size="sm"
              type="button"
              variant={index === 0 ? 'default' : 'ghost'}
            >
              {label}
            </Button>
          ))}
          <Button
            aria-expanded={isOpen}
            className="text-muted-foreground first:-ml-3"
            onClick={() => {
              releaseAutoScroll()
              setOpen(!isOpen)
            }}
            size="sm"
            type="button"
            variant="ghost"
          >
            Details
          </Button>
          {chatId !== undefined && <ReportButton chatId={chatId} error={error} message={message} summary={summary} />}
        </div>
        {isOpen && <ErrorDetails error={error} message={message} />}
      </div>
    </div>
  )
}

function ReportButton({
  chatId,
  error,
  message,
  summary,
}: {
  chatId: string
  error: FailedWith
  message: TranscriptMessage
  summary: string
}) {
  const { report } = useErrorServices()
  const [isSent, setSent] = useState(false)
  if (!report) return null
  if (isSent) return <span className="text-xs text-muted-foreground">Report sent</span>
  const send = async () => {
    const { detailsText } = await import('./failure-details.ts')
    const title = startOfText(`${summary}: ${error.message}`, REPORT_TITLE_CHARS)
    if (await report({ chatId, surface: 'model-error', title, text: detailsText(error, message) })) setSent(true)
  }
  return (
    <Button className="text-muted-foreground" onClick={() => void send()} size="sm" type="button" variant="ghost">
      Report
    </Button>
  )
}

const NoticeLine = ({ children, mark }: { children: ReactNode; mark: ReactNode }) => (
  <p className="flex min-h-7 items-center gap-2 text-sm text-muted-foreground select-none" role="status">
    <span className="grid size-5 shrink-0 place-items-center">{mark}</span>
    {children}
  </p>
)

/** Shown for a turn that continues by itself once the computer is online again. */
export const OnlineRetryNotice = ({ leave, state }: { leave: () => void; state: 'offline' | 'trying-again' }) =>
  state === 'offline' ? (
    <div className="flex flex-wrap items-center gap-x-2">
      <NoticeLine mark={<WifiOff absoluteStrokeWidth aria-hidden size={14} strokeWidth={1.5} />}>
        {`You’re offline. ${APP_NAME} will try again when you’re back online.`}
      </NoticeLine>
      <Button className="text-muted-foreground" onClick={leave} size="sm" type="button" variant="ghost">
        Don’t try again
      </Button>
    </div>
  ) : (
    <NoticeLine mark={<Spinner className="size-3.5" delay={0} />}>{'You’re back online. Trying again.'}</NoticeLine>
  )

const WAITING = 'Waiting for one of your other tasks to finish'

/** The platform holds the turn back until another task ends. The turn hasn't failed. */
const WaitingForCapacityLine = () => (
  <NoticeLine mark={<Spinner className="size-3.5" delay={0} />}>
    <span className="shiny-text">
      {WAITING}
      <ShimmerSweep text={WAITING} />
    </span>
  </NoticeLine>
)
