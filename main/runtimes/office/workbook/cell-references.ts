type CellPosition = { column: number; row: number }
export type CellRange = { top: CellPosition; bottom: CellPosition }
/** A rectangle of cells on a named sheet. */
export type Area = CellRange & { sheet: string }

const MAX_COLUMN = 16_384
const MAX_ROW = 1_048_576

/** Columns and rows count from 1. */
export function cellPosition(ref: string): CellPosition | undefined {
  const [, letters, digits] = /^\$?([A-Z]{1,3})\$?(\d{1,7})$/.exec(ref) ?? []
  if (!letters || !digits) return undefined
  const column = Array.from(letters).reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)
  const row = Number(digits)
  return column <= MAX_COLUMN && row >= 1 && row <= MAX_ROW ? { column, row } : undefined
}

function columnName(column: number): string {
  const last = (column - 1) % 26
  return (column > 26 ? columnName((column - 1 - last) / 26) : '') + String.fromCharCode(65 + last)
}

export const cellName = ({ column, row }: CellPosition): string => `${columnName(column)}${row}`

/** The rectangle between two corners, given in any order: a cell, a range, or whole columns or rows such as "C:D" and "3:5". */
export function cellRange(written: string): CellRange | undefined {
  const [first = '', second = first] = written.split(':')
  const corners = COLUMNS.test(written)
    ? [`${first}1`, `${second}${MAX_ROW}`]
    : ROWS.test(written)
      ? [`A${first}`, `${columnName(MAX_COLUMN)}${second}`]
      : [first, second]
  const [a, b] = corners.map(cellPosition)
  return a && b ? rangeAround([a, b]) : undefined
}

const COLUMNS = /^\$?[A-Z]+:\$?[A-Z]+$/
const ROWS = /^\$?\d+:\$?\d+$/

/** The smallest rectangle that contains all positions. */
export function rangeAround(positions: Iterable<CellPosition>): CellRange | undefined {
  let range: CellRange | undefined
  for (const { column, row } of positions) {
    range ??= { top: { column, row }, bottom: { column, row } }
    const { bottom, top } = range
    top.column = Math.min(top.column, column)
    top.row = Math.min(top.row, row)
    bottom.column = Math.max(bottom.column, column)
    bottom.row = Math.max(bottom.row, row)
  }
  return range
}

export const isInRange = ({ bottom, top }: CellRange, { column, row }: CellPosition): boolean =>
  column >= top.column && column <= bottom.column && row >= top.row && row <= bottom.row
