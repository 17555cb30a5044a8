import type { XlsxViewerController } from '@extend-ai/react-xlsx'
import { cellFinder } from '../../../../kit/find/cell-finder.ts'

export type SheetMatch = { col: number; row: number; /** The index of the sheet. */ tab: number }

/** Without a limit, the matches for a common letter in a large workbook would fill the window's memory. */
export const MAX_SHEET_MATCHES = 10_000
const ROWS_READ_AT_ONCE = 5000

type Sheets = Pick<XlsxViewerController, 'getRowsBatchAsync' | 'sheets' | 'tabs'>
type CellValue = boolean | number | string | null | undefined
type Row = { cells?: readonly { col: number; value?: CellValue }[]; index: number }

type Search = {
  /** Called with all matches so far, after each part of the workbook that adds some. */
  onMatches: (matches: readonly SheetMatch[]) => void
  signal: AbortSignal
  words: string
}

export const showsWords = (value: CellValue, words: string): boolean => cellFinder(words)(textOf(value))
const textOf = (value: CellValue) => String(value ?? '')

/** Finds the cells in all sheets that show the words, ignoring case. Reads a long workbook in parts, so that the search can be aborted. */
export async function findInSheets({ getRowsBatchAsync, sheets, tabs }: Sheets, { onMatches, signal, words }: Search): Promise<void> {
  const holds = cellFinder(words)
  let matches: readonly SheetMatch[] = []
  for (const { index: tab, workbookSheetIndex } of tabs) {
    const sheet = sheets.find((one) => one.workbookSheetIndex === workbookSheetIndex)
    for (let from = 0; sheet && from <= sheet.maxUsedRow; from += ROWS_READ_AT_ONCE) {
      const rows = (await getRowsBatchAsync?.(sheet.workbookSheetIndex, from, ROWS_READ_AT_ONCE)) as Row[] | null | undefined
      if (signal.aborted) return
      const found = (rows ?? []).flatMap(({ cells = [], index: row }) =>
        cells.filter(({ value }) => holds(textOf(value))).map(({ col }) => ({ col, row, tab })),
      )
      if (!found.length) continue
      matches = [...matches, ...found].slice(0, MAX_SHEET_MATCHES)
      onMatches(matches)
      if (matches.length === MAX_SHEET_MATCHES) return
    }
  }
}
