import { ChevronRight } from 'lucide-react'
import { memo, type MouseEvent, type ReactNode, type RefCallback, type SyntheticEvent } from 'react'
import { cn } from '../../../../../kit/tools/cn.ts'
import type { KnownRoom } from '../../../../../kit/name-fit/fit-box.ts'
import { MiddleTruncate } from '../../../../../kit/name-fit/middle-truncate.tsx'
import type { ListingColumn, ListingEntry } from '../../contracts.ts'
import { EntryGlyph, shownName } from '../rows/entry-glyph.tsx'
import type { RowHandlers } from '../rows/row-handlers.ts'
import { rowLook } from '../rows/row-look.ts'
import { roomFor } from '../rows/use-room.ts'
import { isSameRow } from '../rows/same-row.ts'
import { listCellText } from './cell-texts.ts'
import type { FittedColumn } from './list-columns.ts'

/** How far the rows of an expanded folder are indented, in pixels. */
const INDENT = 18
/** An icon, the space after it, and the space before the next column. */
const BESIDE_NAME = 16 + 8 + 12

type EntryCellsProps = {
  entry: ListingEntry
  /** The width of the cell with the name. */
  room: KnownRoom
  columns: readonly FittedColumn[]
  draggable: boolean
  /** Replaces the name while it is being edited. */
  nameField?: ReactNode
  /** The column whose day is named by the heading above. */
  namedDay?: ListingColumn
  isShort: boolean
  /** Given in a table whose folders can be expanded. */
  fold?: (path: string) => void
  depth: number
  isUnfolded: boolean
  /** Makes the row render again on a new day, because dates are then shown differently. */
  today: string
}
type EntryRowProps = EntryCellsProps & {
  /** The row's number in the table, counting the header. */
  rowIndex: number
  isSelected: boolean
  isBeside: boolean
  isMarked: boolean
  isTabStop: boolean
  handlers: RowHandlers
  elementRef: RefCallback<HTMLElement>
}

export const EntryRow = memo(function EntryRow({
  elementRef,
  handlers,
  isBeside,
  isMarked,
  isSelected,
  isTabStop,
  rowIndex,
  ...cells
}: EntryRowProps) {
  const { depth, draggable, entry, fold, isUnfolded, nameField } = cells
  const isPicked = isSelected || isBeside
  return (
    <div
      aria-expanded={fold && entry.kind === 'folder' ? isUnfolded : undefined}
      aria-level={fold && depth + 1}
      aria-rowindex={rowIndex}
      aria-selected={isSelected}
      className={cn(rowLook({ isMarked, state: isPicked ? 'picked' : 'rest' }), 'grid grid-cols-(--file-columns) px-2.5')}
      data-file-system-item={entry.path}
      // What is selected is dragged wherever it is taken. In other rows, only the name and icon can be: beside them, a selection box starts.
      draggable={draggable && isSelected && !nameField}
      ref={elementRef}
      role="row"
      tabIndex={isTabStop ? 0 : -1}
      {...handlers}
    >
      <EntryCells {...cells} isPicked={isPicked} />
    </div>
  )
}, isSameRow)

/** Separate from the row, whose position changes with every row inserted above it. */
const EntryCells = memo(function EntryCells({
  columns,
  depth,
  draggable,
  entry,
  fold,
  isPicked,
  isShort,
  isUnfolded,
  nameField,
  namedDay,
  room,
}: EntryCellsProps & { isPicked: boolean }) {
  const isFolder = entry.kind === 'folder'
  return (
    <>
      <span className="flex min-w-0 items-center pe-3" role="gridcell" style={{ paddingInlineStart: depth * INDENT }}>
        {fold && (isFolder ? <FoldButton entry={entry} isUnfolded={isUnfolded} fold={fold} /> : <span className="w-4.5 shrink-0" />)}
        <span className="flex min-w-0 items-center gap-2" draggable={draggable && !nameField}>
          <span className="flex" data-file-system-glyph>
            <EntryGlyph entry={entry} />
          </span>
          {nameField ?? (
            <span className={cn('flex min-w-0', entry.hidden && 'text-muted-foreground')} data-file-system-name data-file-system-name-text>
              <MiddleTruncate
                extension={!isFolder}
                room={roomFor(room, BESIDE_NAME + (fold ? INDENT : 0) + depth * INDENT)}
                text={shownName(entry)}
              />
            </span>
          )}
        </span>
      </span>
      {columns.map(({ key }) => (
        <span
          className={cn(
            'truncate text-xs tabular-nums',
            isPicked ? 'text-soft-foreground' : 'text-muted-foreground',
            key === 'size' ? 'text-end' : 'pe-3',
          )}
          key={key}
          role="gridcell"
        >
          {listCellText(entry, key, { isDayNamed: key === namedDay, short: isShort })}
        </span>
      ))}
    </>
  )
}, isSameRow)

const keep = (event: SyntheticEvent) => event.stopPropagation()

/** Expands a folder with the pointer. The keyboard uses the arrow keys. */
const FoldButton = ({ entry, fold, isUnfolded }: { entry: ListingEntry; isUnfolded: boolean; fold: (path: string) => void }) => (
  <button
    aria-label={isUnfolded ? `Fold ${entry.name}` : `Unfold ${entry.name}`}
    className="-ms-1 me-0.5 flex size-5 shrink-0 items-center justify-center rounded-xs text-muted-foreground hover:text-foreground"
    onClick={(event: MouseEvent) => {
      keep(event)
      fold(entry.path)
    }}
    onDoubleClick={keep}
    onPointerDown={keep}
    tabIndex={-1}
    type="button"
  >
    <ChevronRight absoluteStrokeWidth className={cn('transition-transform', isUnfolded && 'rotate-90')} size={14} strokeWidth={1.5} />
  </button>
)
