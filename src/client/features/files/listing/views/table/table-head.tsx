/*
 * Draws the header row of a table and turns clicks, drags and menu choices into callbacks. It
 * keeps no sort order or column choice itself: both come in with the listing's props, and changes
 * go back out through them. Widths take another way, through `drawWidth` while an edge is moved
 * and `keepWidth`, which each edge gets as `keep`. The cells come from the fitted columns but the
 * check marks from the chosen ones, so a column dropped for lack of space stays checked in the
 * menu.
 */
import { useRef } from 'react'
import { ChevronDown, ChevronUp } from 'lucide-react'
import { ContextMenu, ContextMenuCheckboxItem, ContextMenuContent, ContextMenuTrigger } from '../../../../../kit/ui/context-menu.tsx'
import { ColumnEdge, type EdgeDrag } from '../../../../../kit/ui/column-edge.tsx'
import type { ListingColumn, ListingViewProps } from '../../contracts.ts'
import type { FileSystemSort, SortKey } from '../../../../../common/files/listing/sorting.ts'
import { COLUMN_KEYS, labelOf, NARROWEST_COLUMN, type FittedColumn } from './list-columns.ts'
import { cn } from '../../../../../kit/tools/cn.ts'

type TableHeadProps = {
  columns: readonly FittedColumn[]
  props: ListingViewProps
  /** By how much a column can still grow at the expense of the names. */
  room: number
  /** Without it, columns can't be resized. */
  drawWidth?: (key: ListingColumn, width: number) => void
  keepWidth: () => void
}

/** The table's header. A click sorts by a column, its edge resizes it, and its menu shows other columns. */
export function TableHead({ columns, drawWidth, keepWidth, props, room }: TableHeadProps) {
  const { listColumns, onListColumnsChange, onSortKey, sort } = props
  // One ref serves the edges of all columns, so what it holds belongs to the header, not to one
  // column. Writing to it doesn't render the header again.
  const dragRef = useRef<EdgeDrag>(undefined)
  const cell = (key: SortKey, align?: 'end') => (
    <FileSystemListColumnHeader align={align} className="w-full" label={labelOf(key)} onClick={onSortKey} sort={sort} sortKey={key} />
  )
  // Undefined leaves `aria-sort` off, so of all headers only the one sorted by carries it.
  const sortOf = (key: SortKey) => (sort.key !== key ? undefined : sort.direction === 'asc' ? 'ascending' : 'descending')
  // Only offered if the entries have this date, which only files opened from here do.
  const offered = COLUMN_KEYS.filter((key) => key !== 'openedAt' || listColumns.includes(key) || props.entries[0]?.openedAt !== undefined)
  // Filters `COLUMN_KEYS` instead of appending, so the chosen columns keep one fixed order and
  // can't repeat. With size and updatedAt chosen, showing kind gives updatedAt, kind, size.
  const show = (key: ListingColumn, isShown: boolean) =>
    onListColumnsChange(COLUMN_KEYS.filter((one) => (one === key ? isShown : listColumns.includes(one))))

  // The row itself is the menu's trigger through `asChild`, so no extra element comes between the
  // table and its row. An edge lets a column range from `NARROWEST_COLUMN` to its width plus
  // `room`: 148 pixels with a room of 60 can become 64 to 208.
  return (
    <ContextMenu>
      <ContextMenuTrigger asChild>
        <div aria-rowindex={1} className="grid h-8 grid-cols-(--file-columns) border-b border-border px-2.5" role="row">
          <div aria-sort={sortOf('name')} className="min-w-0 pe-3" role="columnheader">
            {cell('name')}
          </div>
          {columns.map(({ key, width }) => (
            <div aria-sort={sortOf(key)} className="relative min-w-0" key={key} role="columnheader">
              {cell(key, key === 'size' ? 'end' : undefined)}
              {drawWidth && (
                <ColumnEdge
                  aria-label={`Width of ${labelOf(key)}`}
                  aria-valuemax={Math.round(width + room)}
                  aria-valuemin={NARROWEST_COLUMN}
                  aria-valuenow={Math.round(width)}
                  className="-left-2.5"
                  draw={(next) => drawWidth(key, next)}
                  dragRef={dragRef}
                  keep={keepWidth}
                  measure={() => ({ narrowest: NARROWEST_COLUMN, widest: width + room, width })}
                  side="left"
                />
              )}
            </div>
          ))}
        </div>
      </ContextMenuTrigger>
      <ContextMenuContent>
        {offered.map((key) => (
          <ContextMenuCheckboxItem checked={listColumns.includes(key)} key={key} onCheckedChange={(isShown) => show(key, isShown)}>
            {labelOf(key)}
          </ContextMenuCheckboxItem>
        ))}
      </ContextMenuContent>
    </ContextMenu>
  )
}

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

/**
 * Passes on only its key. The direction is left to `onClick`, which gets the same key again when
 * the active column is clicked.
 */
function FileSystemListColumnHeader({ align = 'start', className, label, onClick, sort, sortKey, width }: ColumnHeaderProps) {
  const isActive = sort.key === sortKey
  // Picked in each header but drawn only in the active one, because the direction belongs to that
  // column alone.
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
