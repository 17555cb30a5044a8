import { parseCsv } from '../../../shared/delimited-text/parse-csv.ts'
import { tableHtml, type ClipboardForms, type KindOfCell } from '../tools/clipboard-forms.ts'

/** Writes rows of values in the format in which spreadsheets exchange them. */
export const toClipboard = (lines: readonly (readonly string[])[]): string => lines.map((line) => line.map(quoted).join('\t')).join('\n')

const quoted = (value: string): string => (/^"|[\t\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value)

/** Reads that format. Programs end what they copy with a line break, which isn't another row. */
export const fromClipboard = (text: string): string[][] => parseCsv(text.replace(/\r?\n$/, ''), '\t').values

/** As a table, more cells would block the window for seconds and can fill its memory. Spreadsheets read them from the text, too. */
const MAX_TABLE_CELLS = 250_000

/** Both forms of cells, given in that format. A single cell is copied as its text, which then goes into a sentence, too. */
export function formsOfCells(text: string, kindOf?: KindOfCell): ClipboardForms {
  const rows = fromClipboard(text)
  const count = rows.length * (rows[0]?.length ?? 0)
  return { text, ...(count > 1 && count <= MAX_TABLE_CELLS && { html: tableHtml(rows, { kindOf }) }) }
}
