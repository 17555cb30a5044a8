import {
  columnFilteringFeature,
  columnSizingFeature,
  columnVisibilityFeature,
  createFilteredRowModel,
  createSortedRowModel,
  globalFilteringFeature,
  rowSortingFeature,
  tableFeatures,
  useTable,
  type ColumnDef,
  type Row,
} from '@tanstack/react-table'
import { useMemo } from 'react'
import { compareCells, numberReader, rowContains } from './cell-values.ts'
import type { GridColumn, GridRow } from './types.ts'

const features = tableFeatures({
  columnFilteringFeature,
  columnSizingFeature,
  columnVisibilityFeature,
  globalFilteringFeature,
  rowSortingFeature,
  filteredRowModel: createFilteredRowModel(),
  sortedRowModel: createSortedRowModel(),
})
type Features = typeof features

/** The words that rows must contain, and the rows that are shown regardless. */
type Filter = { kept: ReadonlySet<number>; words: string }

/** Attached to a single column, so that it runs once per row. It looks at all of the row's values itself. */
const rowHolds = Object.assign(
  (
    { index, original }: Row<Features, GridRow>,
    _columnId: string,
    { holds, kept }: { holds: (row: GridRow) => boolean; kept: Filter['kept'] },
  ) => kept.has(index) || holds(original),
  { resolveFilterValue: ({ kept, words }: Filter) => ({ holds: rowContains(words), kept }) },
)

/** Sorting, filtering, column widths and hidden columns. Columns are identified by their source index, rows by their number. */
export function useGridTable(columns: readonly GridColumn[], rows: readonly GridRow[], { kept, words }: Filter) {
  const measured = useMemo(
    () => measureColumns({ columns, rows }).map((size, index) => ({ size, sortFn: compareCells(numberReader({ index, rows })) })),
    // oxlint-disable-next-line react/exhaustive-deps -- An edit moves no column.
    [columns.length],
  )
  const definitions = useMemo(
    () =>
      measured.map(({ size, sortFn }, index): ColumnDef<Features, GridRow> => ({
        id: String(index),
        accessorFn: (row) => row[index] || undefined,
        size,
        sortFn,
        sortUndefined: 'last',
      })),
    [measured],
  )
  const globalFilter = useMemo(() => (words ? { kept, words } : undefined), [kept, words])
  return useTable({
    features,
    columns: definitions,
    data: rows,
    enableMultiSort: false,
    getColumnCanGlobalFilter: ({ id }) => id === '0',
    globalFilterFn: rowHolds,
    sortDescFirst: false,
    state: { globalFilter },
  })
}

export type GridTable = ReturnType<typeof useGridTable>

const MIN_COLUMN_WIDTH = 64
const MAX_COLUMN_WIDTH = 360
const WIDTH_SAMPLE_ROWS = 200
const CHARACTER_WIDTH = 7.5
/** The padding on both sides, and the icon of a sorted column. */
const CELL_PADDING = 40

/** Each column's initial width, by its longest text. */
function measureColumns({ columns, rows }: { columns: readonly GridColumn[]; rows: readonly GridRow[] }): number[] {
  const sample = rows.slice(0, WIDTH_SAMPLE_ROWS)
  return columns.map(({ name }, index) => {
    const longest = sample.reduce((most, row) => Math.max(most, row[index]?.length ?? 0), name.length)
    return Math.round(Math.min(Math.max(longest * CHARACTER_WIDTH + CELL_PADDING, MIN_COLUMN_WIDTH), MAX_COLUMN_WIDTH))
  })
}
