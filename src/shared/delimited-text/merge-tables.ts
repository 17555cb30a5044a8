import { applyEdit, noNotes, refOf, type ReplayNotes, type TableEdit } from './edits.ts'
import { ourChanges, type Tables } from './our-changes.ts'
import { parseAfter } from './parse-after.ts'
import { type ParsedCsv, widthOf } from './parse-csv.ts'
import { encodeRow } from './splices.ts'

/**
 * Makes our changes in what another writer has made of a table, in whatever form that is now: each of our rows and cells is there once, and all else is
 * as they have left it. Returns undefined if nobody can tell where a changed cell is now. The edits lead from their table to the merged one.
 */
export function mergeTables(tables: Tables): { doc: ParsedCsv; edits: TableEdit[]; notes: ReplayNotes } | undefined {
  const changes = ourChanges(tables)
  if (!changes || changes.isUnclear) return undefined
  const { cells, goneColumns, goneRows, keptRows, moved, newColumns, newRows, overwritten } = changes
  const edits: TableEdit[] = []
  let doc = tables.theirs
  const make = (edit: TableEdit) => {
    const made = applyEdit(doc, edit, noNotes())
    if (!made || made.text === doc.text) return
    doc = parseAfter(doc, made.text)
    edits.push(made.edit)
  }
  for (const name of newColumns) make({ kind: 'addColumn', name })
  const names = doc.values[doc.headerRecord]
  const changeOf = ({ column, record, value }: (typeof cells)[number]) => ({
    ref: refOf(doc, record),
    column,
    header: names[column] ?? '',
    before: doc.values[record][column] ?? '',
    value,
  })
  make({ kind: 'cells', cells: cells.map(changeOf) })
  make({ kind: 'deleteRows', refs: goneRows.map((record) => refOf(doc, record)) })
  const width = widthOf(doc)
  const runs = Array.from(newRows, ([above, rows]) => ({
    above: refOf(doc, Math.min(above - goneRows.filter((record) => record < above).length, doc.values.length - 1)),
    rows: rows.map((row) =>
      encodeRow(
        doc,
        Array.from({ length: width }, (_, column) => row[column] ?? ''),
      ),
    ),
  }))
  if (runs.length) make({ kind: 'restoreRows', runs })
  for (const name of goneColumns) make({ kind: 'dropColumn', name })
  return { doc, edits, notes: { ...noNotes(), byPosition: moved, keptYours: overwritten, lost: keptRows } }
}

/**
 * Whether another writer had read all changes from `base` to `has` before writing, as far as their table tells, and more than those to `had`. Both may have
 * made the same change, so they had not if anything is still as it was in `base`, or as it was in `had`.
 */
export function hasRead({ had, has, ...tables }: Omit<Tables, 'ours'> & Record<'had' | 'has', ParsedCsv>): boolean {
  const after = ourChanges({ ...tables, ours: has })
  if (!after?.made.size || after.open.size) return false
  const before = ourChanges({ ...tables, ours: had })
  return !before || (before.made.isSubsetOf(after.made) && before.made.size < after.made.size)
}
