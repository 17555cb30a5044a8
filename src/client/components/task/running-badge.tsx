import { SquareTerminal } from 'lucide-react'
import { cn } from '../../lib/cn.ts'

/** Commands that outlived their calls. It stands still: what moves is the agent's own work. */
export const RunningBadge = ({ className, count }: { className?: string; count: number }) => (
  <span
    className={cn(
      'inline-flex h-7 shrink-0 items-center gap-1.5 rounded-full border border-border px-2.5 text-xs whitespace-nowrap text-soft-foreground tabular-nums',
      className,
    )}
  >
    <SquareTerminal absoluteStrokeWidth aria-hidden size={14} strokeWidth={1.5} />
    {count}
    {/* In a narrow chat the name needs the room. */}
    <span className="@max-md/head:sr-only">{count === 1 ? 'command running' : 'commands running'}</span>
  </span>
)
