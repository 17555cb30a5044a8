import type { ReactNode } from 'react'
import { cn } from '../../../lib/cn.ts'

type ReplyNoteProps = {
  children: ReactNode
  className?: string | undefined
  /** `warn` where the message cannot go before something is done. */
  tone?: 'neutral' | 'warn'
  /** The buttons at its end. */
  action?: ReactNode
  /** Each new count has the note light up: what it says has just kept the person from something. */
  nudge?: number
  'data-slot'?: string
}

/** A line over the reply box about what is written there. */
export const ReplyNote = ({ action, children, className, nudge = 0, tone = 'neutral', ...marks }: ReplyNoteProps) => (
  <div
    className={cn(
      'mb-2 flex min-w-0 items-center gap-2 rounded-md px-3 text-xs text-muted-foreground transition-colors duration-1000',
      tone === 'warn' && 'py-1 text-warning-ink',
      nudge > 0 && 'starting:bg-warning-soft',
      className,
    )}
    key={nudge}
    role={tone === 'warn' ? 'alert' : undefined}
    {...marks}
  >
    <span className="min-w-0 grow truncate">{children}</span>
    {action}
  </div>
)
