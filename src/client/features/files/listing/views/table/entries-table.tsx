/*
 * Draws a listing as a table whose rows are entries, headings, gaps, notes and spinners of
 * different heights. The row heights are summed into a stack, which decides what is rendered,
 * where to scroll and which rows a box touches. Selection and keyboard code count entries only, so
 * `entriesOf` keeps the row number of each entry to translate between the two. The measured width
 * decides which columns fit and leaves the rest to the name. While a column is being resized its
 * width lives here, and it is handed to the owner when the resize ends.
 */
import { useMemo, useRef, useState, useSyncExternalStore, type CSSProperties } from 'react'
import { clockSubscriber, getSharedNow } from '../../../../../kit/tools/relative-time.ts'
import type { Box, ListingColumn, ListingEntry, ListingNav, ListingViewProps } from '../../contracts.ts'
import { useListingNav } from '../../hooks/use-listing-nav.ts'
import { InlineSpinner } from '../../pieces/inline-spinner.tsx'
import { labelOfFolder } from '../rows/folder-label.ts'
import { GroupHeading, GROUP_GAP, GROUP_HEADING } from '../rows/group-heading.tsx'
import { revealSpan } from '../rows/reveal.ts'
import { useRowHandlers } from '../rows/row-handlers.ts'
import { rowsWithin, stackOf, useStackWindow } from '../rows/stack.ts'
import { useRoom } from '../rows/use-room.ts'
import { EntryRow } from './entry-row.tsx'
import { fittingColumns, minNameWidth } from './list-columns.ts'
import { TableHead } from './table-head.tsx'
import type { TableRow } from './table-rows.ts'

/**
 * Must match the drawn height of a row, `h-7.5`, because the tops of all later rows are summed
 * from it.
 */
const ROW = 30
/** Above the first row and below the last. */
const PADDING = 4
/** The space at both sides of the rows: their margin and their padding. */
const INSET = 2 * (8 + 10)

/**
 * Notes and spinners are as high as entries.
 */
const heightOf = (row: TableRow) => (row.type !== 'heading' ? ROW : row.heading === 'gap' ? GROUP_GAP : GROUP_HEADING)

type EntriesTableProps = {
  props: ListingViewProps
  rows: readonly TableRow[]
  move: ListingNav['move']
  /**
   * Ignores the widths that were set and turns off resizing.
   */
  isShort?: boolean
  /**
   * Present when folders can expand in place. It makes the table a `treegrid` and gives the rows
   * their fold handler.
   */
  unfolding?: { isUnfolded: (path: string) => boolean; toggle: (path: string) => void; renamed: NonNullable<ListingNav['renamed']> }
}

/** A table with column headers. Only the rows near the visible part are rendered. */
export function EntriesTable({ isShort = false, move, props, rows, unfolding }: EntriesTableProps) {
  const { grouping, listColumns, listColumnWidths, rowElements, viewportRef } = props
  const contentRef = useRef<HTMLDivElement>(null)
  const { entries, lines } = useMemo(() => entriesOf(rows), [rows])
  const stack = useMemo(() => stackOf(rows, heightOf), [rows])
  const { end, start } = useStackWindow(stack, { leadingPx: PADDING, step: ROW, viewportRef })

  const viewport = useRoom(viewportRef)
  const [drawnWidths, setDrawnWidths] = useState(listColumnWidths)
  // Holds the latest widths outside of rendering, so that `keepWidth` reads the last drawn value
  // even if the state hasn't rendered yet.
  const drawn = useRef(drawnWidths)
  const [isResizing, setIsResizing] = useState(false)
  // Stays undefined until measured, which differs from having no room.
  const room = viewport && viewport.width - INSET
  // Widths come from the running resize or else from the saved ones, so a change of the saved
  // widths shows up as soon as no resize is running.
  const columns = useMemo(
    () => fittingColumns(listColumns, { room, short: isShort, widths: isShort ? {} : isResizing ? drawnWidths : listColumnWidths }),
    [drawnWidths, isResizing, isShort, listColumnWidths, listColumns, room],
  )
  // The name gets what the other columns leave. With a viewport of 800 the room is 764, and
  // columns of 120 and 80 leave 564.
  const nameRoom = columns.reduce((left, { width }) => left - width, room ?? 0)
  const font = viewport?.font
  // Keeps the same object while the font and width are unchanged, so that rows can compare it by
  // identity.
  const nameCell = useMemo(() => font && { font, width: nameRoom }, [font, nameRoom])
  const drawWidth = (key: ListingColumn, width: number) => {
    // The other columns keep their visible width, which may be less than the width that the person has set.
    drawn.current = { ...listColumnWidths, ...Object.fromEntries(columns.map((column) => [column.key, column.width])), [key]: width }
    setDrawnWidths(drawn.current)
    setIsResizing(true)
  }
  const keepWidth = () => {
    // From here on the columns follow `listColumnWidths` again, so the owner has to store the
    // widths passed on the next line for them to stay.
    setIsResizing(false)
    props.onListColumnWidthsChange(drawn.current)
  }

  useListingNav(props.navRef, {
    rows: entries,
    move,
    reveal(path) {
      const index = entries.findIndex((entry) => entry.path === path)
      // The top leaves out `PADDING` and the size adds it twice, so the row is shown with 4 pixels
      // of space above and below.
      if (index >= 0) revealSpan(viewportRef.current, { start: stack[lines[index]], size: ROW + 2 * PADDING })
    },
    topOf: (index) => PADDING + stack[lines[index]],
    ...(unfolding && { renamed: unfolding.renamed }),
  })
  // Rows span the full width, so only the vertical edges of the box count. Headings, gaps, notes
  // and spinners under the box are dropped.
  const touched = ({ bottom, top }: Box) => {
    const span = rowsWithin(stack, top - PADDING, bottom - PADDING)
    return rows.slice(span.start, span.end).flatMap((row) => (row.type === 'entry' ? row.entry.path : []))
  }
  const { fold, onEmptyPointerDown, rowHandlers } = useRowHandlers(props, {
    boxes: { contentRef, touched, viewportRef },
    hasRoomInRows: true,
    onFold: unfolding?.toggle,
    // Shift-click ranges run over entries alone, so they pass across headings and notes.
    orderOf: () => entries,
  })

  const today = useToday()
  // Set when the groups are dates, to tell the rows which column's day a heading already names.
  const namedDay = grouping === 'createdAt' || grouping === 'updatedAt' ? grouping : undefined
  // `rowIndex` counts from 1 and the column headers take 1, so the first row is 2. It comes from
  // the position among all rows, not among the rendered ones.
  const draw = (row: TableRow, rowIndex: number) => {
    if (row.type === 'heading')
      return row.heading === 'gap' ? (
        <div key={`gap:${row.label}`} role="presentation" style={{ height: GROUP_GAP }} />
      ) : (
        <div aria-rowindex={rowIndex} key={`name:${row.label}`} role="row">
          <GroupHeading aria-colspan={columns.length + 1} label={row.label} role="gridcell" />
        </div>
      )
    // What remains is a note or a spinner, standing in a folder's place at its depth. The indent
    // is 18 pixels per level plus 18, so depth 2 gives 54.
    if (row.type !== 'entry')
      return (
        <div
          aria-level={row.depth + 1}
          aria-rowindex={rowIndex}
          className="flex h-7.5 items-center px-2.5"
          key={`${row.type}:${row.path}`}
          role="row"
        >
          <span
            className="min-w-0 truncate text-xs text-muted-foreground"
            role="gridcell"
            style={{ paddingInlineStart: row.depth * 18 + 18 }}
          >
            {row.type === 'note' ? row.note : <InlineSpinner />}
          </span>
        </div>
      )
    // Entries wait for the first measurement, because their names are fitted to the room.
    if (!nameCell) return undefined
    const { depth, entry } = row
    const { path } = entry
    return (
      <EntryRow
        columns={columns}
        depth={depth}
        draggable={props.draggable}
        elementRef={rowElements.refOf(path)}
        entry={entry}
        fold={unfolding && fold}
        handlers={rowHandlers}
        isBeside={props.openBesidePath === path}
        isMarked={props.menuTargetPath === path || props.dropTargetPath === path}
        isSelected={props.selection.has(path)}
        isShort={isShort}
        isTabStop={props.tabStopPath === path}
        isUnfolded={unfolding?.isUnfolded(path) ?? false}
        key={path}
        nameField={props.renamingPath === path ? props.renderNameField('text-sm') : undefined}
        namedDay={namedDay}
        room={nameCell}
        rowIndex={rowIndex}
        today={today}
      />
    )
  }

  // The header and the rows inherit `--file-columns`, which keeps their columns aligned. The
  // header sits outside the scrolled element, so it takes that element's inner width, which
  // excludes a scrollbar.
  return (
    <div
      aria-colcount={columns.length + 1}
      aria-label={labelOfFolder(props)}
      aria-multiselectable
      aria-rowcount={rows.length + 1}
      className="flex size-full min-h-0 flex-col"
      role={unfolding ? 'treegrid' : 'grid'}
      style={{ '--file-columns': ['minmax(0,1fr)', ...columns.map(({ width }) => `${width}px`)].join(' ') } as CSSProperties}
    >
      <div className="shrink-0 px-2" role="rowgroup" style={{ width: viewport?.width }}>
        <TableHead
          columns={columns}
          drawWidth={isShort ? undefined : drawWidth}
          keepWidth={keepWidth}
          props={props}
          room={Math.max(0, nameRoom - minNameWidth(columns.length))}
        />
      </div>
      <div className="min-h-0 flex-1 overflow-x-hidden overflow-y-auto text-sm [overflow-anchor:none]" ref={viewportRef} role="rowgroup">
        <div
          className="relative min-h-full px-2"
          onPointerDown={onEmptyPointerDown}
          ref={contentRef}
          role="presentation"
          style={{ height: stack[rows.length] + 2 * PADDING, paddingTop: PADDING + stack[start] }}
        >
          {rows.slice(start, end).map((row, index) => draw(row, start + index + 2))}
        </div>
      </div>
    </div>
  )
}

/** Changes at midnight, because dates are then shown differently. */
const useToday = () => useSyncExternalStore(everyMinute, () => new Date(getSharedNow()).toDateString())
/**
 * The clock ticks each minute, but the snapshot is a string that stays equal all day, so React
 * renders again only when the date changes.
 */
const everyMinute = clockSubscriber(60_000)

/** The entries among the rows, and the line of each. */
function entriesOf(rows: readonly TableRow[]): { entries: readonly ListingEntry[]; lines: Int32Array } {
  const entries: ListingEntry[] = []
  // For the rows heading, A, B, gap, heading, C this starts with 1, 2, 5. It is sized for the case
  // that all rows are entries, and the places after the last entry stay 0 and mean nothing.
  const lines = new Int32Array(rows.length)
  rows.forEach((row, line) => {
    if (row.type !== 'entry') return
    // Must come before the push, while the length is still the index of this entry.
    lines[entries.length] = line
    entries.push(row.entry)
  })
  return { entries, lines }
}
