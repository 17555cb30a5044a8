import type { ComponentProps } from 'react'
import { cn } from '../../lib/cn.ts'

/** Buttons that join into one: only the outer corners stay round. */
export const ButtonGroup = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="button-group"
    role="group"
    {...props}
    className={cn(
      'flex w-fit items-stretch *:focus-visible:relative *:focus-visible:z-10',
      '[&>[data-slot=button]:not(:first-child)]:rounded-l-none [&>[data-slot=button]:not(:last-child)]:rounded-r-none',
      // Two lines would meet between neighbours; the second one moves onto the first.
      '[&>[data-variant=outline]:not(:first-child)]:-ml-px',
      className,
    )}
  />
)
