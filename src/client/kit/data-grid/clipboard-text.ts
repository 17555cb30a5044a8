import { parseCsv } from '../delimited-text/parse-csv.ts'
import { tableHtml, type ClipboardForms, type KindOfCell } from '../tools/clipboard-forms.ts'

/** Writes rows of values in the format in which spreadsheets exchange them. */
export const toClipboard = (lines: readonly (readonly string[])[]): string => lines.map((line) => line.map(quoted).join('\t')).join('\n')

const quoted = (value: string): string => (/^"|[\t\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value)

/** Reads that format. Programs end what they copy with a line break, which isn't another row. */
export const fromClipboard = (text: string): string[][] => parseCsv(text.replace(/\r?\n$/, ''), '\t').values

/** Both forms of cells, given in that format. A single cell is copied as its text, which then goes into a sentence, too. */
export function formsOfCells(text: string, kindOf?: KindOfCell): ClipboardForms {
  const rows = fromClipboard(text)
  return { text, ...((rows.length > 1 || rows[0]?.length > 1) && { html: tableHtml(rows, { kindOf }) }) }
}
