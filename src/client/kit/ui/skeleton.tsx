import type { ComponentProps } from 'react'
import { cn } from '../tools/cn.ts'

/** A placeholder for content that is loading. Set its size with classes. */
export function Skeleton({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="skeleton" {...props} className={cn('animate-pulse rounded-xs bg-accent', className)} />
}
