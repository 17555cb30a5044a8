import type { ComponentProps } from 'react'
import { cn } from '../tools/cn.ts'

export const Label = ({ className, ...props }: ComponentProps<'label'>) => (
  // The caller connects it to its control, with `htmlFor` or by wrapping the control.
  <label
    data-slot="label"
    {...props}
    className={cn(
      'flex items-center gap-2 text-sm font-medium select-none',
      'in-data-[disabled=true]:pointer-events-none in-data-[disabled=true]:opacity-50',
      'peer-disabled:cursor-not-allowed peer-disabled:opacity-50 peer-data-disabled:cursor-not-allowed peer-data-disabled:opacity-50',
      className,
    )}
  />
)
