import type { XlsxCellStyleContext, XlsxViewerController } from '@extend-ai/react-xlsx'
import { useCallback, useLayoutEffect, useRef } from 'react'

const NUMBER = /^[-+(]?\p{Sc}?\s?\d[\d.,\s/:-]*[%)]?(?:\s?(?:\p{Sc}|[A-Z]{3}))?$/u

/** Numbers and dates stand on the right where the workbook does not say otherwise. */
export const alignNumbers = ({ resolvedStyle, value }: XlsxCellStyleContext) =>
  !resolvedStyle.textAlign && isNumber(value) ? { textAlign: 'right' as const } : undefined

export const isNumber = (value: string): boolean => NUMBER.test(value)

const [DIGIT_WIDTH, CELL_PADDING] = [8, 10]

/**
 * Widens the columns whose numbers would lose a digit: 37,096 reads as 7,096 there. Answers what must be told of each cell as it is
 * drawn, since the longest numbers of a sheet often stand at its end.
 */
export function useWholeNumbers(controller: XlsxViewerController): (cell: Pick<XlsxCellStyleContext, 'cell' | 'value'>) => void {
  const latest = useRef(controller)
  useLayoutEffect(() => {
    latest.current = controller
  })
  /** By sheet and column, so that one which the person has narrowed since stays so. */
  const widened = useRef(new Map<string, number>())
  return useCallback(({ cell: { col }, value }) => {
    const { activeSheet } = latest.current
    if (!activeSheet || !isNumber(value)) return
    const width = value.length * DIGIT_WIDTH + CELL_PADDING
    const shown = activeSheet.colWidthOverridesPx[col] ?? activeSheet.defaultColWidthPx
    const column = `${activeSheet.workbookSheetIndex}:${col}`
    if (width <= Math.max(shown, widened.current.get(column) ?? 0) || shown <= 0) return
    widened.current.set(column, width)
    // Not while the sheet is being drawn.
    requestAnimationFrame(() => widened.current.get(column) === width && latest.current.resizeColumn(col, width))
  }, [])
}
