/*
 * Chooses the logos for connecting an account. With `tesselwick` the person signs in through
 * Google, so `ConnectIcon` draws Google's mark, but `SuccessMark` shows the app's own logo because
 * that is the account they now have. For the other providers both show the same coloured account
 * logo.
 */
import type { ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { GOOGLE_MARK } from '../../../../shared/google-mark.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { accountTypeOf } from '../connect-providers.ts'
import { AIProviderIcon } from '../ai-provider-icon.tsx'

type ConnectIconProps = { provider: ConnectProvider; className?: string }

/** The logo of the service that the person signs in to. */
export const ConnectIcon = ({ className, provider }: ConnectIconProps) =>
  provider === 'tesselwick' ? (
    <GoogleMark className={className} />
  ) : (
    <AIProviderIcon className={className} colored type={accountTypeOf(provider)} />
  )

/** The icon in the toast after an account was connected. */
export const SuccessMark = ({ provider }: { provider: ConnectProvider }) =>
  provider === 'tesselwick' ? (
    <AIProviderIcon className="size-4" colored type={OUR_MODELS.providerType} />
  ) : (
    <ConnectIcon className="size-4" provider={provider} />
  )

/**
 * The paths are drawn as strokes without a fill. Each colour is also the React key, so no two
 * entries of `GOOGLE_MARK` may share one.
 */
const GoogleMark = ({ className }: { className?: string }) => (
  <svg aria-hidden className={cn('size-5', className)} fill="none" strokeWidth="4" viewBox="0 0 24 24">
    {GOOGLE_MARK.map(({ colour, path }) => (
      <path d={path} key={colour} stroke={colour} />
    ))}
  </svg>
)
