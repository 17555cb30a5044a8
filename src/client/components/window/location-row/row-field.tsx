import type { ReactNode } from 'react'
import { cn } from '../../../lib/cn.ts'

type RowFieldProps = {
  children: ReactNode
  className?: string
  /** The tab is nowhere yet: its field has the keyboard from the start, and the arrows beside it stay in reach. */
  isBlank: boolean
}

/** Where the address field stands in its row. In a narrow one, what somebody writes and is offered has all of the row. */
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
