import type { GridColumn, GridRow } from './types.ts'

export const MIN_COLUMN_WIDTH = 64
export const MAX_COLUMN_WIDTH = 360
const WIDTH_SAMPLE_ROWS = 200
const CHARACTER_WIDTH = 7.5
/** The space at both sides, and the mark of a sorted column. */
const CELL_PADDING = 40

/** Each column's width at first, by its longest text. */
export function measureColumns({ columns, rows }: { columns: readonly GridColumn[]; rows: readonly GridRow[] }): number[] {
  const sample = rows.slice(0, WIDTH_SAMPLE_ROWS)
  return columns.map(({ name }, index) => {
    const longest = sample.reduce((most, row) => Math.max(most, row[index]?.length ?? 0), name.length)
    return Math.round(Math.min(Math.max(longest * CHARACTER_WIDTH + CELL_PADDING, MIN_COLUMN_WIDTH), MAX_COLUMN_WIDTH))
  })
}
