import type { ReactNode } from 'react'
import { cn } from '../tools/cn.ts'

/**
 * The scrolling part of a long menu, whose panel must be a flex column without padding. The faded ends are on this inner element, because
 * on the panel they would also fade its background and shadow.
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
