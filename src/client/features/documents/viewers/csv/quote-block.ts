/*
 * Describes a block of grid cells for people to read, as a Markdown table and as a short label.
 * Blocks count rows and columns from zero, while both descriptions count from one. A range of rows
 * or lines is only given if the rows have no gaps, since it would otherwise cover rows outside the
 * block.
 */
import { lastLineOf, lineOf, type ParsedCsv } from '../../../../../shared/delimited-text/parse-csv.ts'
import type { GridBlock, GridColumn } from '../../../../kit/data-grid/types.ts'
import { markdownTable } from '../comments/markdown-cell.ts'

/**
 * Rows 4, 5, 6 pass, but 4, 6 and 5, 4 don't. An empty list passes too.
 */
const isOneRun = (rows: readonly number[]): boolean => rows.every((row, index) => row === (rows[0] ?? 0) + index)

/** A block of cells as a Markdown table. Also names the lines of the file that it covers, if its rows are consecutive. */
export function quoteBlock(
  doc: ParsedCsv,
  { columns: picked, rows }: GridBlock,
  columns: readonly GridColumn[],
): { quote: string; lines?: { first: number; last: number } } {
  const quoted = rows.map((row) => {
    const values = doc.values[doc.rowRecords[row] ?? -1] ?? []
    return [String(row + 1), ...picked.map((column) => values[column] ?? '')]
  })
  const quote = markdownTable([['Row', ...picked.map((column) => columns[column]?.name ?? '')], ...quoted])
  const first = doc.rowRecords[rows[0] ?? -1]
  const last = doc.rowRecords[rows.at(-1) ?? -1]
  // An empty block has no first record, so it gets a quote without lines.
  if (first === undefined || last === undefined || !isOneRun(rows)) return { quote }
  // A record can span several lines, so the end of the last one is looked up from its start.
  return { quote, lines: { first: lineOf(doc, first), last: lastLineOf(doc, last, lineOf(doc, last)) } }
}

const MAX_NAMED_COLUMNS = 3

/** Names a block in words: "rows 3-5 · Name, Price". */
export function blockLabel({ columns: picked, rows }: GridBlock, columns: readonly GridColumn[], width: number): string {
  const first = (rows[0] ?? 0) + 1
  const ofRows = rows.length === 1 ? `row ${first}` : isOneRun(rows) ? `rows ${first}-${first + rows.length - 1}` : `${rows.length} rows`
  if (picked.length === width) return ofRows
  // `||` also replaces an empty name, so the third column without one is called "column 3".
  const names = picked.map((column) => columns[column]?.name || `column ${column + 1}`)
  return `${ofRows} · ${names.length > MAX_NAMED_COLUMNS ? `${names.length} columns` : names.join(', ')}`
}
