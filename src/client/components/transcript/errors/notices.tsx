import { WifiOff } from 'lucide-react'
import type { ReactNode } from 'react'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { ShimmerSweep } from '../../shimmer-sweep.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import type { OnlineRetry } from './use-retry-when-online.ts'

const NoticeLine = ({ children, mark }: { children: ReactNode; mark: ReactNode }) => (
  <p className="flex min-h-7 items-center gap-2 text-sm text-muted-foreground select-none" role="status">
    <span className="grid size-5 shrink-0 place-items-center">{mark}</span>
    {children}
  </p>
)

/** A turn that goes on by itself once the computer is online again. */
export const OnlineRetryNotice = ({ retry }: { retry: OnlineRetry }) =>
  retry === 'offline' ? (
    <NoticeLine mark={<WifiOff absoluteStrokeWidth aria-hidden size={14} strokeWidth={1.5} />}>
      {`You’re offline. ${APP_NAME} will try again when you’re back online.`}
    </NoticeLine>
  ) : (
    <NoticeLine mark={<Spinner className="size-3.5" delay={0} />}>{'You’re back online. Trying again.'}</NoticeLine>
  )

const WAITING = 'Waiting for one of your other tasks to finish'

/** The platform holds the turn until another task ends: work going on, not a failure. */
export const WaitingForCapacityLine = () => (
  <NoticeLine mark={<Spinner className="size-3.5" delay={0} />}>
    <span className="shiny-text">
      {WAITING}
      <ShimmerSweep text={WAITING} />
    </span>
  </NoticeLine>
)
