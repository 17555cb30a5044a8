import type { ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { cn } from '../../lib/cn.ts'
import { accountTypeOf } from '../../lib/provider-connect/connect-providers.ts'
import { AIProviderIcon } from '../provider-marks/ai-provider-icon.tsx'

type ConnectIconProps = { provider: ConnectProvider; className?: string }

/** The mark of where the person signs in. */
export const ConnectIcon = ({ className, provider }: ConnectIconProps) =>
  provider === 'tesselwick' ? (
    <GoogleMark className={className} />
  ) : (
    <AIProviderIcon className={className} colored type={accountTypeOf(provider)} />
  )

/** The mark of what was connected, for the toast that says so. */
export const SuccessMark = ({ provider }: { provider: ConnectProvider }) =>
  provider === 'tesselwick' ? (
    <AIProviderIcon className="size-4" colored type={OUR_MODELS.providerType} />
  ) : (
    <ConnectIcon className="size-4" provider={provider} />
  )

const GoogleMark = ({ className }: { className?: string }) => (
  <svg aria-hidden className={cn('size-5', className)} fill="none" strokeWidth="4" viewBox="0 0 24 24">
    <path d="M5.64 6.36A8.5 8.5 0 0 1 18 6" stroke="#ea4335" />
    <path d="M5.64 17.64A8.5 8.5 0 0 1 5.64 6.36" stroke="#fbbc05" />
    <path d="M17.7 18.3A8.5 8.5 0 0 1 5.64 17.64" stroke="#34a853" />
    <path d="M12 12H20.5A8.5 8.5 0 0 1 17.7 18.3" stroke="#4285f4" />
  </svg>
)
