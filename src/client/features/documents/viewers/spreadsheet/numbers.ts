import type { XlsxCellStyleContext, XlsxViewerController } from '@extend-ai/react-xlsx'
import { useCallback, useLayoutEffect, useRef } from 'react'
import { cellName } from './cell-range.ts'
import type { NumberTexts } from './number-texts.ts'

const MONTH = 'Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec'
/** Also 1.38E-23, 3-Sep-26, Sep-26 and 2:24 PM. */
const NUMBER = new RegExp(
  String.raw`^[-+(]?\p{Sc}?\s?(?:(?:${MONTH})-)?\d[\d.,\s/:-]*(?:E[-+]\d+|(?:${MONTH})(?:-\d+)?|[AP]M)?[%)]?(?:\s?(?:\p{Sc}|[A-Z]{3}))?$`,
  'u',
)

/** Aligns numbers and dates to the right, unless the workbook says otherwise. */
export const alignNumbers = ({ cell, resolvedStyle, sheetName, value }: XlsxCellStyleContext, texts: NumberTexts) =>
  !resolvedStyle.textAlign && isNumber(value) && !texts.get(sheetName)?.has(cellName(cell)) ? { textAlign: 'right' as const } : undefined

export const isNumber = (value: string): boolean => NUMBER.test(value)

const [DIGIT_WIDTH, CELL_PADDING] = [8, 10]

/**
 * Widens columns that would cut off digits: 37,096 would read as 7,096. Call the returned function for each cell as it is drawn, because
 * the longest numbers are often at the end of a sheet.
 */
export function useWholeNumbers(controller: XlsxViewerController): (cell: Pick<XlsxCellStyleContext, 'cell' | 'value'>) => void {
  const latest = useRef(controller)
  useLayoutEffect(() => {
    latest.current = controller
  })
  /** The widths already set, by sheet and column, so that a column that the person narrows afterwards stays narrow. */
  const widened = useRef(new Map<string, number>())
  return useCallback(({ cell: { col }, value }) => {
    const { activeSheet } = latest.current
    if (!activeSheet || !isNumber(value)) return
    const width = value.length * DIGIT_WIDTH + CELL_PADDING
    // The file's own widths are only in this list, which leaves out hidden columns.
    const shown = activeSheet.colWidths[activeSheet.visibleCols.indexOf(col)] ?? activeSheet.defaultColWidthPx
    const column = `${activeSheet.workbookSheetIndex}:${col}`
    if (width <= Math.max(shown, widened.current.get(column) ?? 0) || shown <= 0) return
    widened.current.set(column, width)
    // The column can't be resized while the sheet is being drawn.
    requestAnimationFrame(() => widened.current.get(column) === width && latest.current.resizeColumn(col, width))
  }, [])
}
