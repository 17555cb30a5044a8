/*
 * Reads the cells of a drawn table as plain text and writes rows to the clipboard as a table,
 * Markdown or CSV. Readers and writers share one form, an array of rows with the head first, so a
 * caller can choose the rows in between.
 */
import { copyForms, LINED_TABLE, tableHtml } from '../../../kit/tools/clipboard-forms.ts'
import type { TableFormat } from './markdown-table.tsx'

type TableContents = { head: string[]; rows: string[][] }

export function readTableContents(table: HTMLTableElement): TableContents {
  const rows = Array.from(table.rows, rowTexts)
  const hasHead = table.tHead !== null && table.tHead.rows.length > 0
  // `table.rows` lists the rows of the head first.
  return hasHead ? { head: rows[0], rows: rows.slice(1) } : { head: [], rows }
}

export const rowTexts = (row: HTMLTableRowElement): string[] => Array.from(row.cells, cellText)

/** A formula contains its text twice, once for screen readers. Copies only its source. */
function cellText(cell: HTMLTableCellElement): string {
  if (!cell.querySelector('.katex')) return cell.innerText.trim()
  const copy = cell.cloneNode(true) as HTMLTableCellElement
  for (const formula of copy.querySelectorAll('.katex')) formula.replaceWith(formula.querySelector('annotation')?.textContent ?? '')
  // The copy isn't in the page, so its text is read with `textContent`, which would ignore line
  // breaks.
  for (const lineBreak of copy.querySelectorAll('br')) lineBreak.replaceWith('\n')
  return copy.textContent.trim()
}

/** Copies rows to the clipboard. In the table format, they can be pasted into spreadsheets and documents. */
export async function copy(rows: string[][], format: TableFormat): Promise<void> {
  if (format !== 'table') return navigator.clipboard.writeText(written(rows, format))
  return copyForms({
    html: tableHtml(rows, { attributes: LINED_TABLE }),
    text: rows.map((row) => row.map(onOneLine).join('\t')).join('\n'),
  })
}

function written(rows: string[][], format: 'markdown' | 'csv'): string {
  if (format === 'csv') return rows.map((row) => row.map(csvCell).join(',')).join('\n')
  // Escapes what would end a cell: `a|b` becomes `a\|b`.
  const lines = rows.map((row) => `| ${row.map((text) => onOneLine(text).replace(/[\\|]/g, String.raw`\$&`)).join(' | ')} |`)
  return rows.length > 1 ? [lines[0], `| ${rows[0].map(() => '---').join(' | ')} |`, ...lines.slice(1)].join('\n') : lines.join('\n')
}

/**
 * A tab or line break within a cell would start another one when pasted.
 */
const onOneLine = (text: string) => text.replace(/\s*\n\s*/g, ' ').replaceAll('\t', ' ')
/**
 * Quotes are doubled: `6" pipe` becomes `"6"" pipe"`.
 */
const csvCell = (text: string) => (/[",\n\r]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text)
