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

/** The rectangle between two corners, given in any order. A single cell is both. */
export function cellRange(written: string): CellRange | undefined {
  const [first = '', second = first] = written.split(':')
  const [a, b] = [cellPosition(first), cellPosition(second)]
  return a && b ? rangeAround([a, b]) : undefined
}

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

/** Removes text literals from a formula, since they may look like cells or functions. */
export const withoutTexts = (formula: string): string => formula.replace(/"(?:[^"]|"")*"/g, '""')

const CELL = String.raw`\$?[A-Z]{1,3}\$?\d+`
/** The beginning makes sure that a match isn't a part of a longer name or a reference to another workbook. */
const REFERENCE = new RegExp(
  String.raw`(?<![\p{L}\p{N}_.$!\]'])(?:(?:'((?:[^']|'')+)'|([\p{L}_][\p{L}\p{N}_.]*))!)?(${CELL}(?::${CELL})?)(?![\p{L}\p{N}_(])`,
  'gu',
)

/** The cells that a formula refers to. Leaves out whole columns and rows, and names that stand for cells. */
export function referencedAreas(formula: string, ownSheet: string): Area[] {
  return Array.from(withoutTexts(formula).matchAll(REFERENCE)).flatMap(([, quoted, bare, cells = '']) => {
    const range = cellRange(cells)
    return range ? [{ sheet: quoted?.replaceAll("''", "'") ?? bare ?? ownSheet, ...range }] : []
  })
}
