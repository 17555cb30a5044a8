import type { ReactNode } from 'react'
import { cn } from '../tools/cn.ts'

type RowFieldProps = {
  children: ReactNode
  className?: string
  /** The tab is still empty, so its field has the focus from the start, and must not cover the back and forward buttons. */
  isBlank: boolean
}

/** Places the address field in its row. In a narrow row, the field takes the whole width while it is being edited. */
export const RowField = ({ children, className, isBlank }: RowFieldProps) => (
  <div
    className={cn(
      'relative flex min-w-0 flex-1 rounded-sm bg-background',
      className,
      !isBlank &&
        '@max-md:has-[input:focus]:absolute @max-md:has-[input:focus]:inset-x-1.5 @max-md:has-[input:focus]:z-1 @max-md:has-[input:focus]:mx-0',
    )}
  >
    {children}
  </div>
)
