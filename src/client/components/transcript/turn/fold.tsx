import type { ReactNode, Ref } from 'react'
import { cn } from '../../../lib/cn.ts'

type FoldProps = {
  /** `span` inside a line of text or a button. */
  as?: 'div' | 'span'
  isClosed: boolean
  /** It opens as it is first drawn. */
  arrives?: boolean
  children: ReactNode
  className?: string
  /** The row of a transcript that it holds. */
  'data-transcript-row'?: string | undefined
  ref?: Ref<HTMLDivElement & HTMLSpanElement>
}

/** Closes over its content on the curve of everything that folds in a transcript. */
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
      {/* Its padding closes with it. */}
      <Box className={cn('block', className)}>{children}</Box>
    </Box>
  </Box>
)
