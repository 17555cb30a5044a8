import type { ComponentProps } from 'react'
import { cn } from '../tools/cn.ts'

/** Buttons joined into one, where only the outer corners are round. */
export const ButtonGroup = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="button-group"
    role="group"
    {...props}
    className={cn(
      'flex w-fit items-stretch *:focus-visible:relative *:focus-visible:z-10',
      '[&>[data-slot=button]:not(:first-child)]:rounded-l-none [&>[data-slot=button]:not(:last-child)]:rounded-r-none',
      // Move each button over its neighbour's border, so that there is only one line between them.
      '[&>[data-variant=outline]:not(:first-child)]:-ml-px',
      className,
    )}
  />
)
