/*
 * Renders a button that shows or hides the content below it. Closed content isn't rendered at all,
 * which keeps long lists cheap, but anything opened inside is forgotten on closing.
 */
import { ChevronRight } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'

type FoldProps = { children: ReactNode; className?: string; head: ReactNode; isOpenAtFirst?: boolean }

/** A line that expands to show its content. */
export function Fold({ children, className, head, isOpenAtFirst = false }: FoldProps) {
  // `isOpenAtFirst` is just the starting value. Changing it later has no effect on a mounted line.
  const [isOpen, setOpen] = useState(isOpenAtFirst)
  return (
    <div>
      <button
        aria-expanded={isOpen}
        className={cn('flex min-h-7 w-full min-w-0 items-center gap-2 rounded-md px-2 text-left hover:bg-accent', className)}
        onClick={() => setOpen(!isOpen)}
        type="button"
      >
        {head}
        <ChevronRight
          aria-hidden
          className={cn('ml-auto shrink-0 text-muted-foreground transition-[rotate]', isOpen && 'rotate-90')}
          size={14}
        />
      </button>
      {isOpen && children}
    </div>
  )
}
