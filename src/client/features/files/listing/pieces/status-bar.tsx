import { cn } from '../../../../kit/tools/cn.ts'
import { counted } from '../../../../kit/tools/counted.ts'
import { formatNumber } from '../../../../kit/tools/format-number.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import type { FileSystemProps } from '../contracts.ts'

/** The number of listed and selected items, at the bottom of the listing. */
export function FileSystemStatusBar({
  count,
  hasMore = false,
  partialFolder,
  selected,
}: {
  /** Undefined while a folder is loading, or if it can't be read. */
  count: number | undefined
  /** Whether a search has found more than it lists. */
  hasMore?: boolean | undefined
  selected: number
  partialFolder?: FileSystemProps['partialFolder']
}) {
  const listed = count !== undefined && counted(count, 'item')
  const isPartial = count !== undefined && !selected && partialFolder
  return (
    <div
      data-file-system-status
      className={cn(
        'flex shrink-0 items-center justify-center gap-2 border-t border-border px-3 text-xs text-muted-foreground tabular-nums',
        // The bars at the bottom of the window lie in this row, so they cover none above it. Long words and a button stay clear of them.
        isPartial || hasMore ? 'h-[calc(1.5rem+var(--foot-bars,0px))] pb-(--foot-bars,0px)' : 'h-[max(1.5rem,var(--foot-bars,0px))]',
      )}
    >
      {/* If one row is selected, screen readers already announce that row. */}
      <span aria-live={selected === 1 ? 'off' : 'polite'} className="truncate" role="status">
        {count === undefined
          ? null
          : selected
            ? `${formatNumber(selected)} of ${formatNumber(count)} selected`
            : partialFolder
              ? `${formatNumber(count)} most recent of ${formatNumber(partialFolder.total)} items`
              : hasMore
                ? `${listed}. More match: type more of the name`
                : listed}
      </span>
      {isPartial && (
        <Button className="h-5 text-xs" size="xs" variant="ghost" onClick={partialFolder.action.onPress}>
          {partialFolder.action.label}
        </Button>
      )}
    </div>
  )
}
