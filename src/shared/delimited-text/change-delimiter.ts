import type { RecordRef, TableEdit } from './edits.ts'
import { parseCsv, type ParsedCsv } from './parse-csv.ts'

/** Returns the table as it would be written with another delimiter. */
export const withDelimiter = (doc: ParsedCsv, delimiter: string): ParsedCsv =>
  doc.delimiter === delimiter ? doc : parseCsv(changeDelimiter(doc, delimiter), delimiter)

/** States an edit of a table for the same table with another delimiter. */
export function editWithDelimiter(edit: TableEdit, before: string, after: string): TableEdit {
  if (before === after) return edit
  const change = (row: string) => changeDelimiter(parseCsv(row, before), after)
  const changeRef = ({ key, record }: RecordRef) => ({ key: change(key), record })
  switch (edit.kind) {
    case 'cells':
      return { ...edit, cells: edit.cells.map((cell) => ({ ...cell, ref: changeRef(cell.ref) })) }
    case 'insertRow':
      return { ...edit, ref: changeRef(edit.ref) }
    case 'deleteRows':
      return { ...edit, refs: edit.refs.map(changeRef) }
    case 'restoreRows':
      return { ...edit, runs: edit.runs.map(({ above, rows }) => ({ above: changeRef(above), rows: rows.map(change) })) }
    case 'addColumn':
    case 'dropColumn':
      return edit
  }
}

function changeDelimiter({ delimiter, fieldEnd, fieldQuoted, fieldStart, text }: ParsedCsv, next: string): string {
  const written: string[] = []
  let at = 0
  for (const [field, start] of fieldStart.entries()) {
    const between = text.slice(at, start)
    at = fieldEnd[field] ?? start
    const value = text.slice(start, at)
    const needsQuotes = !fieldQuoted[field] && value.includes(next)
    written.push(between === delimiter ? next : between, needsQuotes ? `"${value.replaceAll('"', '""')}"` : value)
  }
  return written.join('') + text.slice(at)
}
