import type { RecordRef, TableEdit } from './edits.ts'
import { parseCsv, type ParsedCsv } from './parse-csv.ts'
import { columnsIn, NONE } from './same-records.ts'
import { encodeRow } from './splices.ts'

/** Returns the table as it would be written with another delimiter. */
export const withDelimiter = (doc: ParsedCsv, delimiter: string): ParsedCsv =>
  doc.delimiter === delimiter ? doc : parseCsv(changeDelimiter(doc, delimiter), delimiter)

/** Returns a function that states edits of a table for a version with another delimiter, or with its columns elsewhere. */
export function editsFor(before: ParsedCsv, after: ParsedCsv): (edit: TableEdit) => TableEdit {
  const found = columnsIn(before, after)
  // A column with another name and other values is still the one between its neighbours.
  const columns = found.map((now, column) => (now !== NONE || found.includes(column) ? now : column))
  const isMoved = columns.some((now, column) => now !== column)
  if (!isMoved && before.delimiter === after.delimiter) return (edit) => edit
  const change = (row: string) => {
    const doc = parseCsv(row, before.delimiter)
    if (!isMoved) return changeDelimiter(doc, after.delimiter)
    const values = Array.from({ length: Math.max(...columns) + 1 }, (_, now) => doc.values[0]?.[columns.indexOf(now)] ?? '')
    return encodeRow(after, values)
  }
  const changeRef = ({ key, record }: RecordRef) => ({ key: change(key), record })
  return (edit) => {
    switch (edit.kind) {
      case 'cells': {
        const cells = edit.cells.map((cell) => ({ ...cell, ref: changeRef(cell.ref), column: columns[cell.column] ?? cell.column }))
        return { ...edit, cells: cells.filter(({ column }) => column !== NONE) }
      }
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
