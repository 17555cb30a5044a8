import { useVirtualizer } from '@tanstack/react-virtual'
import { useLayoutEffect, useMemo, useState } from 'react'
import { HEADER_HEIGHT, ROW_HEIGHT } from './cells.tsx'
import type { RowStore } from './row-store.ts'
import type { Bounds, Position } from './selection.ts'
import { NEW_ROW, type GridRow } from './types.ts'
import type { GridTable } from './use-grid-table.ts'
import { useHeldOrder } from './use-held-order.ts'

/** Browsers limit an element's height to 33.5 million pixels. Rows beyond that can be reached with the filter. */
export const MAX_SHOWN_ROWS = 1_100_000
const GUTTER_PADDING = 22
const DIGIT_WIDTH = 7.5
const MIN_GUTTER = 45

type ViewOptions = {
  hasNewRow: boolean
  outsideChanges: number | undefined
  rowCount: number
  store: RowStore | undefined
  values: readonly GridRow[]
  words: string
}

/** Which part of the table is in view, and where each cell is on screen. */
export function useGridView(table: GridTable, { hasNewRow, outsideChanges, rowCount, store, values, words }: ViewOptions) {
  const [scroller, setScroller] = useState<HTMLDivElement | null>(null)
  const { columnSizing, columnVisibility, sorting } = table.state
  const all = useHeldOrder(store?.shown ?? table.getRowModel().rows, {
    outsideChanges,
    rows: values,
    // Only a table with a new row can be edited.
    sorting: hasNewRow && sorting.length ? sorting : undefined,
    words,
  })
  const rows = useMemo(() => {
    const shown = all.length > MAX_SHOWN_ROWS ? all.slice(0, MAX_SHOWN_ROWS) : all
    return hasNewRow ? [...shown, { id: String(rowCount), index: rowCount, original: NEW_ROW }] : shown
  }, [all, hasNewRow, rowCount])
  const tableRows = rows.length - Number(hasNewRow)
  const columns = table.getVisibleLeafColumns()
  const gutter = Math.max(MIN_GUTTER, String(rowCount).length * DIGIT_WIDTH + GUTTER_PADDING)

  // The left edge of each column, and the right edge of the last.
  const starts = [gutter]
  for (const column of columns) starts.push((starts.at(-1) ?? 0) + column.getSize())
  const width = starts.at(-1) ?? 0

  // oxlint-disable-next-line react/incompatible-library -- it is said of the React Compiler, which is off
  const rowView = useVirtualizer({
    count: rows.length,
    estimateSize: () => ROW_HEIGHT,
    getScrollElement: () => scroller,
    overscan: 6,
    paddingStart: HEADER_HEIGHT,
    scrollPaddingStart: HEADER_HEIGHT,
  })
  const columnView = useVirtualizer({
    count: columns.length,
    estimateSize: (index) => columns[index]?.getSize() ?? 0,
    getScrollElement: () => scroller,
    horizontal: true,
    overscan: 2,
    paddingStart: gutter,
    scrollPaddingStart: gutter,
  })
  useLayoutEffect(() => columnView.measure(), [columnSizing, columnView, columnVisibility, columns.length, gutter])

  const boxOf = (column: number) => ({ left: starts[column] ?? 0, width: (starts[column + 1] ?? 0) - (starts[column] ?? 0) })

  /** The cell at a point of the window. The point may lie outside of the table. */
  function positionAt({ clientX, clientY }: { clientX: number; clientY: number }): Position & { isInGutter: boolean; isInView: boolean } {
    if (!scroller) return { row: 0, column: 0, isInGutter: false, isInView: false }
    const { left, top } = scroller.getBoundingClientRect()
    const [x, y] = [(clientX - left) / scroller.currentCSSZoom, (clientY - top) / scroller.currentCSSZoom]
    const along = x + scroller.scrollLeft
    const next = starts.findIndex((start) => start > along)
    return {
      row: Math.floor((y + scroller.scrollTop - HEADER_HEIGHT) / ROW_HEIGHT),
      column:
        x < gutter ? (starts.findIndex((start) => start >= scroller.scrollLeft + gutter) || 0) - 1 : next < 0 ? columns.length : next - 1,
      isInGutter: x < gutter,
      isInView: y >= HEADER_HEIGHT && x >= 0 && x < scroller.clientWidth && y < scroller.clientHeight,
    }
  }

  return {
    columns,
    columnView,
    gutter,
    height: rowView.getTotalSize(),
    isCut: (store?.shownCount ?? all.length) > tableRows,
    rows,
    rowView,
    scroller,
    setScroller,
    /** How many of the rows are part of the table: all but the new one at the end. */
    tableRows,
    width,
    boxOf,
    blockBox({ firstColumn, firstRow, lastColumn, lastRow }: Bounds) {
      const left = starts[firstColumn] ?? 0
      return {
        left,
        top: HEADER_HEIGHT + firstRow * ROW_HEIGHT,
        width: (starts[lastColumn + 1] ?? 0) - left,
        height: (lastRow - firstRow + 1) * ROW_HEIGHT,
      }
    },
    positionAt,
    scrollTo({ column, row }: Position) {
      if (row >= 0) rowView.scrollToIndex(row)
      columnView.scrollToIndex(column)
    },
  }
}

export type GridView = ReturnType<typeof useGridView>
