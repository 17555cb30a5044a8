/*
 * Draws the grey shapes that stand in for content while it loads, and the wrapper that fades a
 * part of the page in. The shapes are hidden from screen readers, as they carry no information.
 * Their widths come from fixed lists, so they look irregular but stay the same from one render to
 * the next.
 */
import type { ComponentProps } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { Skeleton } from '../../../kit/ui/skeleton.tsx'

/** A part of the page that fades in over 300 milliseconds. */
export const Section = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    {...props}
    className={cn('grid min-w-0 content-start transition-opacity duration-300 motion-reduce:transition-none starting:opacity-0', className)}
  />
)

/**
 * The widths double as React keys in `SkeletonGroup`, so they must differ from each other.
 */
const TITLE_WIDTHS = ['w-1/2', 'w-2/3', 'w-2/5', 'w-3/5']

/** The placeholder for a list of what an app can do. */
export const SkeletonGroup = () => (
  <div aria-hidden className="grid gap-4">
    <Skeleton className="h-2.5 w-16" />
    {TITLE_WIDTHS.map((width) => (
      <div className="grid gap-2" key={width}>
        <Skeleton className={cn('h-3', width)} />
        <Skeleton className="h-2 w-5/6" />
      </div>
    ))}
  </div>
)

const ROW_WIDTHS = ['w-2/3', 'w-1/3', 'w-5/6', 'w-1/2', 'w-3/4', 'w-2/5']

/**
 * Each width yields two cells, a name and a value, which the grid's two columns place side by
 * side. The suffix keeps the keys of the pair apart.
 */
export const SkeletonFields = () => (
  <div aria-hidden className="grid grid-cols-[minmax(5rem,9rem)_minmax(0,1fr)] gap-x-3 gap-y-3.5 py-1">
    {ROW_WIDTHS.flatMap((width) => [
      <Skeleton className="h-2.5 w-3/5" key={`${width} name`} />,
      <Skeleton className={cn('h-2.5', width)} key={width} />,
    ])}
  </div>
)

/**
 * Starts over when the widths run out: with a `count` of 6, the rows at index 4 and 5 get `w-1/2`
 * and `w-2/3` again.
 */
export const SkeletonRows = ({ count }: { count: number }) => (
  <div aria-hidden className="divide-y divide-border border-t border-border">
    {Array.from({ length: count }, (_, index) => (
      <div className="flex h-10 items-center" key={index}>
        <Skeleton className={cn('h-2.5', TITLE_WIDTHS[index % TITLE_WIDTHS.length])} />
      </div>
    ))}
  </div>
)
