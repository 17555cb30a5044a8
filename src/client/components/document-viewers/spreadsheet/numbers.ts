import type { XlsxCellStyleContext, XlsxViewerController } from '@extend-ai/react-xlsx'
import { useEffect, useRef } from 'react'
import { readRange, selectedRange } from './cell-range.ts'

const NUMBER = /^[-+(]?\p{Sc}?\s?\d[\d.,\s/:-]*[%)]?(?:\s?(?:\p{Sc}|[A-Z]{3}))?$/u

/** Numbers and dates stand on the right where the workbook does not say otherwise. */
export const alignNumbers = ({ resolvedStyle, value }: XlsxCellStyleContext) =>
  !resolvedStyle.textAlign && isNumber(value) ? { textAlign: 'right' as const } : undefined

export const isNumber = (value: string): boolean => NUMBER.test(value)

const [ROWS_MEASURED, COLUMNS_MEASURED] = [40, 40]
const [DIGIT_WIDTH, CELL_PADDING] = [8, 10]

/** Widens the columns whose numbers would lose a digit: 37,096 reads as 7,096 there. */
export function useWholeNumbers(controller: XlsxViewerController): void {
  const widened = useRef(new Set<number>())
  const { activeSheet } = controller
  useEffect(() => {
    if (!activeSheet || widened.current.has(activeSheet.workbookSheetIndex)) return
    const selection = { start: { col: 0, row: 0 }, end: { col: COLUMNS_MEASURED - 1, row: ROWS_MEASURED - 1 } }
    const range = selectedRange({ activeCell: null, activeSheet, selection })
    if (!range) return
    widened.current.add(activeSheet.workbookSheetIndex)
    void readRange(controller, range).then((rows) => {
      for (let col = 0; col <= range.lastCol; col++) {
        const digits = Math.max(0, ...rows.map((row) => (isNumber(row[col] ?? '') ? row[col]!.length : 0)))
        const width = digits * DIGIT_WIDTH + CELL_PADDING
        const shown = activeSheet.colWidthOverridesPx[col] ?? activeSheet.defaultColWidthPx
        if (width > shown && shown > 0) controller.resizeColumn(col, width)
      }
    })
  }, [activeSheet, controller])
}
