/*
 * Draws the head of a list column as a button that hands its own sort key to `onClick` and shows
 * an arrow while the list is sorted by that key. It keeps no state: the sort comes in through
 * props, and what a second press on the same column does is up to the caller.
 */
import { ChevronDown, ChevronUp } from 'lucide-react'
import { cn } from '../../../../lib/cn.ts'
import type { FileSystemSort, SortKey } from '../../model/sorting.ts'

type ColumnHeaderProps = {
  align?: 'start' | 'end'
  className?: string
  label: string
  onClick: (key: SortKey) => void
  sort: FileSystemSort
  sortKey: SortKey
  /** In pixels. */
  width?: number
}

/** The head of a column; a press sorts by it. */
export function FileSystemListColumnHeader({ align = 'start', className, label, onClick, sort, sortKey, width }: ColumnHeaderProps) {
  const isActive = sort.key === sortKey
  // Worked out for an inactive column too, which then draws no arrow.
  const Arrow = sort.direction === 'asc' ? ChevronUp : ChevronDown
  return (
    <button
      className={cn(
        'flex h-full min-w-0 items-center gap-1 text-xs text-muted-foreground -outline-offset-3 transition-colors select-none hover:text-foreground',
        align === 'end' && 'flex-row-reverse',
        isActive && 'font-medium text-foreground',
        className,
      )}
      onClick={() => onClick(sortKey)}
      style={{ width }}
      type="button"
    >
      <span className="truncate">{label}</span>
      {isActive && <Arrow absoluteStrokeWidth aria-hidden className="shrink-0" size={12} strokeWidth={1.5} />}
    </button>
  )
}
