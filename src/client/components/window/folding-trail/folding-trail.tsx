import type { ReactNode } from 'react'
import { cn } from '../../../lib/cn.ts'

type FoldingTrailProps = {
  className?: string
  /** Whether a part that is too long loses its end and not its middle. */
  cutsAtEnd?: (index: number) => boolean
  labelClassName?: string
  labels: readonly string[]
  /** What a part folds to. A part without a mark never folds. */
  marks: readonly ReactNode[]
  /** Pixels kept free at the trail's end. */
  reserve?: number
  separator: ReactNode
  /** Tells one trail from the next: what was measured and pointed at is the trail's own. */
  trail: string
  /** Puts a part's content into the host's button, menu or plain text. */
  wrapPart?: (content: ReactNode, index: number) => ReactNode
}

/** A trail of names on one line. */
export const FoldingTrail = ({
  className,
  labelClassName,
  labels,
  marks,
  separator,
  wrapPart = (content) => content,
}: FoldingTrailProps) => (
  <span className={cn('flex min-w-0 items-center gap-1 overflow-clip', className)}>
    {labels.map((label, index) => (
      <span className="flex min-w-0 items-center gap-1" key={index}>
        {index > 0 && separator}
        {wrapPart(
          <span className={cn('flex min-w-0 items-center gap-1', labelClassName)}>
            {marks[index]}
            <span className="truncate">{label}</span>
          </span>,
          index,
        )}
      </span>
    ))}
  </span>
)
