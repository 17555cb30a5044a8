import type { ComponentProps } from 'react'
import { cn } from '../../../../lib/cn.ts'

/** In pixels: a heading with the name of a group, and what parts it from the group before. */
export const GROUP_HEADING = 28
export const GROUP_GAP = 10

/** The first one has no group before it. */
export const GroupHeading = ({
  className,
  isFirst = true,
  label,
  ...props
}: ComponentProps<'div'> & { label: string; isFirst?: boolean }) => (
  <div
    className={cn('flex items-end px-2.5 pb-1 text-xs font-medium text-muted-foreground select-none', className)}
    style={{ height: GROUP_HEADING + (isFirst ? 0 : GROUP_GAP) }}
    {...props}
  >
    <span className="truncate">{label}</span>
  </div>
)
