import type { ComponentProps } from 'react'
import { cn } from '../../lib/cn.ts'

/** A placeholder in the shape of what comes; the caller's classes size it. */
export function Skeleton({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="skeleton" {...props} className={cn('animate-pulse rounded-xs bg-accent', className)} />
}
