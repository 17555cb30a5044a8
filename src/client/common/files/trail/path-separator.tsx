import { cn } from '../../../kit/tools/cn.ts'

/** The separator between two names of a trail. */
export const PathSeparator = ({ className }: { className?: string }) => (
  <svg
    aria-hidden
    className={cn('inline-block h-[0.5em] w-[0.36em] shrink-0 align-[0.12em] text-muted-foreground/70', className)}
    viewBox="0 0 5 7"
  >
    <path d="M0.5 0.4 L4.6 3.5 L0.5 6.6 Z" fill="currentColor" />
  </svg>
)
