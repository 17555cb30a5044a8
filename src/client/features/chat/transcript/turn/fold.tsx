import type { ReactNode, Ref } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'

type FoldProps = {
  /** Use `span` inside a line of text or a button. */
  as?: 'div' | 'span'
  isClosed: boolean
  /** Opens with an animation when it is first drawn. */
  arrives?: boolean
  children: ReactNode
  className?: string
  /** The id of the transcript row that it contains. */
  'data-transcript-row'?: string | undefined
  ref?: Ref<HTMLDivElement & HTMLSpanElement>
}

/** Folds its content away, with the animation shared by everything that folds in a transcript. */
export const Fold = ({ arrives = false, as: Box = 'div', children, className, isClosed, ref, ...row }: FoldProps) => (
  <Box
    {...row}
    className={cn(
      'grid min-w-0 grid-cols-1 transition-[grid-template-rows,opacity] duration-(--time-travel) ease-(--curve-both)',
      isClosed ? 'grid-rows-[0fr] opacity-0' : 'grid-rows-[1fr]',
      arrives && 'starting:grid-rows-[0fr] starting:opacity-0',
    )}
    inert={isClosed}
    ref={ref}
  >
    <Box className={cn('block min-h-0 min-w-0', isClosed && 'overflow-hidden')}>
      {/* The padding is on an inner box, so that it folds away too. */}
      <Box className={cn('block', className)}>{children}</Box>
    </Box>
  </Box>
)
