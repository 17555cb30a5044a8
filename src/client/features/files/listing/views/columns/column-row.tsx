/*
 * Draws one entry of a column as an option in its list box, with an icon, a name shortened to the
 * room left for it, and a chevron if it is a folder. The column works out the flags, the place and
 * the handlers, and the row keeps no state of its own. The result is memoised, with isSameRow
 * deciding when a redraw can be skipped.
 */
import { ChevronRight } from 'lucide-react'
import { memo, type ReactNode, type RefCallback } from 'react'
import { cn } from '../../../../../kit/tools/cn.ts'
import type { KnownRoom } from '../../../../../kit/name-fit/fit-box.ts'
import { MiddleTruncate } from '../../../../../kit/name-fit/middle-truncate.tsx'
import type { ListingEntry } from '../../contracts.ts'
import { EntryGlyph, shownName } from '../rows/entry-glyph.tsx'
import type { RowHandlers } from '../rows/row-handlers.ts'
import { rowLook } from '../rows/row-look.ts'
import { roomFor } from '../rows/use-room.ts'
import { isSameRow } from '../rows/same-row.ts'

/** The row's padding, the icon and the gap after it. */
const BESIDE_NAME = 2 * 8 + 16 + 8
/**
 * The gap and the 14 px icon at the end of a folder's row. A folder's name therefore loses 40 + 22
 * = 62 px of the row's width, a file's only 40.
 */
const CHEVRON = 8 + 14

type ColumnRowProps = {
  entry: ListingEntry
  /** The width of the whole row. */
  room: KnownRoom
  isSelected: boolean
  /** The folder's own column is open further to the right. */
  isInTrail: boolean
  isBeside: boolean
  isMarked: boolean
  isTabStop: boolean
  draggable: boolean
  handlers: RowHandlers
  elementRef: RefCallback<HTMLElement>
  nameField?: ReactNode
  /**
   * Counted from 1 over the whole column, as only part of its rows may be in the document.
   */
  place: number
  siblings: number
}

export const ColumnRow = memo(function ColumnRow(props: ColumnRowProps) {
  const { elementRef, entry, handlers, isSelected, nameField } = props
  const isFolder = entry.kind === 'folder'
  // Picked wins over trail: a selected folder whose column is open looks picked.
  const state = isSelected || props.isBeside ? 'picked' : props.isInTrail ? 'trail' : 'rest'
  return (
    <div
      aria-posinset={props.place}
      aria-selected={isSelected}
      aria-setsize={props.siblings}
      className={cn(rowLook({ isMarked: props.isMarked, state }), 'flex gap-2 px-2')}
      data-file-system-item={entry.path}
      draggable={props.draggable && !nameField}
      ref={elementRef}
      role="option"
      tabIndex={props.isTabStop ? 0 : -1}
      {...handlers}
    >
      <EntryGlyph entry={entry} />
      {nameField ?? (
        <span className={cn('flex min-w-0', entry.hidden && 'text-muted-foreground')} data-file-system-name>
          <MiddleTruncate
            extension={!isFolder}
            room={roomFor(props.room, BESIDE_NAME + (isFolder ? CHEVRON : 0))}
            text={shownName(entry)}
          />
        </span>
      )}
      {isFolder && (
        <ChevronRight absoluteStrokeWidth aria-hidden className="ms-auto shrink-0 text-muted-foreground" size={14} strokeWidth={1.5} />
      )}
    </div>
  )
}, isSameRow)
