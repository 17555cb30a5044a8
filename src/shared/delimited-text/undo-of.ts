import { insertedRecord, locate, refOf, type RecordRef, type TableEdit } from './edits.ts'
import { recordKey, type ParsedCsv } from './parse-csv.ts'
import { isSameValue } from './same-records.ts'

/** Returns the edit that undoes `edit`, which led from `before` to `after`. */
export function undoOf(edit: TableEdit, before: ParsedCsv, after: ParsedCsv): TableEdit {
  switch (edit.kind) {
    case 'cells': {
      const cells = edit.cells.map((cell) => ({
        ...cell,
        ref: refOf(after, cell.ref.record),
        header: after.values[after.headerRecord]?.[cell.column] ?? '',
        value: cell.before,
        before: cell.value,
      }))
      return { kind: 'cells', cells }
    }
    case 'addColumn':
      return { kind: 'dropColumn', name: edit.name }
    case 'dropColumn':
      return { kind: 'addColumn', name: edit.name }
    case 'insertRow':
      return { kind: 'deleteRows', refs: [refOf(after, insertedRecord(edit))] }
    case 'deleteRows': {
      const runs: { above: RecordRef; rows: string[] }[] = []
      let last = -2
      for (const [gone, { record }] of edit.refs.toSorted((one, other) => one.record - other.record).entries()) {
        const key = recordKey(before, record)
        if (record === last + 1) runs.at(-1)?.rows.push(key)
        // Rows are below the header, so there is always a record above. A blank line at the new end of the text no longer counts as a
        // record.
        else runs.push({ above: refOf(after, Math.min(record - 1 - gone, after.values.length - 1)), rows: [key] })
        last = record
      }
      return { kind: 'restoreRows', runs }
    }
    case 'restoreRows': {
      let added = 0
      const refs = edit.runs
        .toSorted((one, other) => one.above.record - other.above.record)
        .flatMap(({ above, rows }) => rows.map(() => refOf(after, above.record + ++added)))
      return { kind: 'deleteRows', refs }
    }
  }
}

/** Leaves out of an undo what would overwrite other people's changes since. */
export function withoutOthersChanges(doc: ParsedCsv, edit: TableEdit): TableEdit {
  if (edit.kind !== 'cells') return edit
  const cells = edit.cells.filter(({ before, column, ref }) => {
    const found = locate(doc, ref)
    return found && isSameValue(doc.values[found.record]?.[column] ?? '', before)
  })
  return { ...edit, cells }
}
