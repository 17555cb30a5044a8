import type { XlsxViewerController } from '@extend-ai/react-xlsx'

/** Rows and columns of a sheet, zero-based, with both ends included. */
export type CellRange = { firstCol: number; firstRow: number; lastCol: number; lastRow: number }

/** The selected range, limited to the used part of the sheet: a selected column ends at its last used cell. */
export function selectedRange(controller: Pick<XlsxViewerController, 'activeCell' | 'activeSheet' | 'selection'>): CellRange | undefined {
  const { activeCell, activeSheet, selection } = controller
  const start = selection?.start ?? activeCell
  const end = selection?.end ?? activeCell
  if (!start || !end || !activeSheet) return undefined
  const range = {
    firstCol: Math.min(start.col, end.col),
    firstRow: Math.min(start.row, end.row),
    lastCol: Math.min(Math.max(start.col, end.col), activeSheet.maxUsedCol),
    lastRow: Math.min(Math.max(start.row, end.row), activeSheet.maxUsedRow),
  }
  return range.lastRow < range.firstRow || range.lastCol < range.firstCol ? undefined : range
}

type Cells = Pick<XlsxViewerController, 'activeSheet' | 'getCellDisplayValue' | 'getCellSnapshotAsync'>

/** Reads the displayed text of the cells, row by row. */
export function readRange(controller: Cells, { firstCol, firstRow, lastCol, lastRow }: CellRange): Promise<string[][]> {
  const sheet = controller.activeSheet?.workbookSheetIndex ?? 0
  const read = async (row: number, col: number) =>
    controller.getCellSnapshotAsync
      ? (await controller.getCellSnapshotAsync(sheet, row, col)).displayValue
      : controller.getCellDisplayValue({ col, row })
  return Promise.all(between(firstRow, lastRow).map((row) => Promise.all(between(firstCol, lastCol).map((col) => read(row, col)))))
}

const between = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, index) => first + index)

/** "B12" */
export const cellName = ({ col, row }: { col: number; row: number }): string => `${columnName(col)}${row + 1}`

/** "A" for 0, "AA" for 26. */
export function columnName(column: number): string {
  const before = Math.floor(column / 26)
  return (before ? columnName(before - 1) : '') + String.fromCodePoint(65 + (column % 26))
}
