import type { ConnectOutcome, ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { Hourglass, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { ConnectIcon } from '../../../../common/providers/connect-button/connect-icon.tsx'

export const ProviderTile = ({ children, provider }: { children?: ReactNode; provider: ConnectProvider }) => (
  <div className="relative grid size-14 place-items-center rounded-2xl bg-card shadow-md-soft inset-ring inset-ring-border">
    <ConnectIcon className="size-7" provider={provider} />
    {children}
  </div>
)

/** The icon of an account that can't be used: an hourglass if its plan is used up, or else a warning. */
export function AnswerMark({ outcome, provider }: { outcome: ConnectOutcome; provider: ConnectProvider }) {
  const Badge = outcome.kind === 'out-of-usage' ? Hourglass : TriangleAlert
  return (
    <ProviderTile provider={provider}>
      <span className="absolute -right-1.5 -bottom-1.5 grid size-6 place-items-center rounded-full bg-warning-soft text-warning-ink ring-2 ring-popover">
        <Badge size={14} />
      </span>
    </ProviderTile>
  )
}
