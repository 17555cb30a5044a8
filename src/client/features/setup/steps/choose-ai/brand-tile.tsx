import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { ReactNode } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { AIProviderIcon } from '../../../../common/providers/ai-provider-icon.tsx'
import { SUBSCRIPTION_TYPES } from './subscriptions.ts'

type BrandTileProps = {
  children: ReactNode
  /** 40 at the start of a row, 64 at the top of a page. */
  size?: 40 | 64
  /** For the app's own icon, which already is a tile. */
  isBare?: boolean
  /** An icon in the corner for what went wrong. */
  badge?: ReactNode
}

/** A provider's logo on a light background, in both themes. */
export const BrandTile = ({ badge, children, isBare = false, size = 64 }: BrandTileProps) => (
  <span
    className={cn(
      'relative grid shrink-0 place-items-center',
      size === 40 ? 'size-12 rounded-xl [&>svg]:size-7.5' : 'size-16 rounded-[17px] [&>svg]:size-10',
      isBare ? '[&>svg]:size-full' : 'light border border-border bg-white text-foreground shadow-sm-soft',
    )}
  >
    {children}
    {badge && (
      <span className="absolute -right-2 -bottom-2 grid size-7 place-items-center rounded-full bg-warning text-warning-foreground ring-3 ring-shell [&>svg]:size-4">
        {badge}
      </span>
    )}
  </span>
)

export const SubscriptionMark = ({ className, provider }: { className?: string; provider: PlanAccount }) => (
  <AIProviderIcon className={className} colored type={SUBSCRIPTION_TYPES[provider]} />
)
