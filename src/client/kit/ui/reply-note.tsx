import type { ReactNode } from 'react'
import { cn } from '../tools/cn.ts'

type ReplyNoteProps = {
  children: ReactNode
  className?: string | undefined
  /** `warn` says that the message can't be sent until the person does something. */
  tone?: 'neutral' | 'warn'
  /** The buttons at the end of the note. */
  action?: ReactNode
  /** Each new count highlights the note, because what it says has just stopped the person from doing something. */
  nudge?: number
  'data-slot'?: string
}

/** A line above the reply box about the reply. */
export const ReplyNote = ({ action, children, className, nudge = 0, tone = 'neutral', ...marks }: ReplyNoteProps) => (
  <div
    className={cn(
      'mb-2 flex min-w-0 items-center gap-2 rounded-md px-3 text-xs text-muted-foreground transition-colors duration-1000',
      tone === 'warn' && 'py-1 text-warning-ink',
      nudge > 0 && 'bg-warning-soft starting:bg-warning/50',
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
