import type { ComponentProps } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'

/** Shown in a row while its folder is loading. */
export const InlineSpinner = ({ className, ...props }: ComponentProps<'span'>) => (
  <span
    aria-label="Loading"
    role="status"
    {...props}
    className={cn('inline-block size-4 shrink-0 animate-spin rounded-full border-2 border-current/20 border-t-current', className)}
  />
)
