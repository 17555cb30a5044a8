import type { ComponentProps } from 'react'
import { cn } from '../../../../../kit/tools/cn.ts'

/** The height in pixels of a group's heading, including the gap above it. */
export const GROUP_HEADING = 28
export const GROUP_GAP = 10

/** The heading of a group. The first one needs no gap above it. */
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
