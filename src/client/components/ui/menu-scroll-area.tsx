import type { ReactNode } from 'react'
import { cn } from '../../lib/cn.ts'

/**
 * The scrolling body of a long menu, whose panel is laid out as a column without padding. The fade lies on this inner layer:
 * on the panel itself it would take the panel's ground and shadow with it.
 */
export function MenuScrollArea({ children, className }: { children?: ReactNode; className?: string }) {
  return (
    <div
      className={cn('min-h-0 scroll-fade overflow-y-auto overscroll-contain p-1', className)}
      data-slot="menu-scroll-area"
      role="presentation"
    >
      {children}
    </div>
  )
}
