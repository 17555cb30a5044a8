import { parseAfter } from './parse-after.ts'
import { hasKey, parseCsv, type ParsedCsv, recordKey, widthOf } from './parse-csv.ts'
import { filledCells, NONE, onlyRecordWith, sameRecords } from './same-records.ts'
import {
  applySplices,
  encodeField,
  encodeRow,
  spliceAddColumn,
  spliceCells,
  spliceDeleteRows,
  spliceDropColumn,
  spliceInsertRow,
  spliceRestoreRows,
} from './splices.ts'

/** A record of the version in which an edit was made: its index and its text. */
export type RecordRef = { record: number; key: string }
export const refOf = (doc: ParsedCsv, record: number): RecordRef => ({ record, key: recordKey(doc, record) })

export type CellChange = {
  ref: RecordRef
  column: number
  /** The column's header and the cell's value when the change was made. */
  header: string
  before: string
  value: string
}

/** An edit that a person makes to a table. Renaming a column changes a cell of the header. */
export type TableEdit =
  | { kind: 'cells'; cells: CellChange[] }
  | { kind: 'addColumn'; name: string }
  | { kind: 'insertRow'; ref: RecordRef; where: 'above' | 'below' }
  | { kind: 'deleteRows'; refs: RecordRef[] }
  /** Adds rows by their text, each run of them below a record. Also undoes the deletion of rows. */
  | { kind: 'restoreRows'; runs: { above: RecordRef; rows: string[] }[] }
  /** Undoes the addition of a column, unless somebody has written into it. */
  | { kind: 'dropColumn'; name: string }

/** Adds rows below the last record. */
export const rowsAtEnd = (doc: ParsedCsv, rows: readonly (readonly string[])[]): TableEdit => ({
  kind: 'restoreRows',
  runs: [{ above: refOf(doc, doc.values.length - 1), rows: rows.map((values) => encodeRow(doc, values)) }],
})

/** What happened to edits that were repeated on another writer's version. */
export type ReplayNotes = {
  /** Cells that the other writer also changed. The person's value was kept. */
  keptYours: number
  /** Edits that were placed by position, or under a header that had moved. */
  byPosition: number
  /** Edits for which no place was found. */
  lost: number
  /** The text of those edits. */
  lostWords: string[]
  /** The other writer's table, if it couldn't be merged and the person's stays. */
  refused?: string
}

export const noNotes = (): ReplayNotes => ({ keptYours: 0, byPosition: 0, lost: 0, lostWords: [] })

type Found = { record: number; exact: boolean }

/** Finds a record by its text: at its old index, or anywhere else if only one has it, with cells that are filled in since. */
export function locate(doc: ParsedCsv, { key, record }: RecordRef): Found | undefined {
  if (record < doc.values.length && hasKey(doc, record, key)) return { record, exact: true }
  const only = onlyRecord(doc, key)
  if (only !== undefined) return { record: only, exact: true }
  const cells = filledCells(parseCsv(key, doc.delimiter).values[0])
  const filled = onlyRecordWith(doc, cells)
  return filled === undefined ? undefined : { record: filled, exact: filledCells(doc.values[filled]).length === cells.length }
}

/** Returns the record with this text, unless there are several. */
export function onlyRecord(doc: ParsedCsv, key: string): number | undefined {
  const only = recordsByKey(doc).get(key)
  return only === ALIKE ? undefined : only
}

const ALIKE = -1
const indexes = new WeakMap<ParsedCsv, Map<string, number>>()

/** Only built when the first record has to be searched for, since a long paste may search for thousands. */
function recordsByKey(doc: ParsedCsv): Map<string, number> {
  const known = indexes.get(doc)
  if (known) return known
  const index = new Map<string, number>()
  for (const record of doc.values.keys()) {
    const key = recordKey(doc, record)
    index.set(key, index.has(key) ? ALIKE : record)
  }
  indexes.set(doc, index)
  return index
}

/** Finds an edit's records in the version to which it is applied, if their text alone isn't enough. */
export type FindRecord = (doc: ParsedCsv, ref: RecordRef) => Found | undefined

/** Finds the records of one version in another. */
export function findIn(before: ParsedCsv, after: ParsedCsv): FindRecord {
  const places = sameRecords(before, after)
  return (doc, ref) => {
    const record = places[ref.record] ?? NONE
    if (record === NONE) return undefined
    const exact = hasKey(doc, record, ref.key)
    // The header is only found by its text, and a row never takes its place.
    return exact || (record > doc.headerRecord && ref.record > before.headerRecord) ? { record, exact } : undefined
  }
}

/** Returns the index of an inserted row. */
export const insertedRecord = ({ ref, where }: Extract<TableEdit, { kind: 'insertRow' }>): number => ref.record + Number(where === 'below')

/** Applies an edit to a version of the file. Also returns the edit in terms of that version, and updates `notes`. */
export function applyEdit(
  doc: ParsedCsv,
  edit: TableEdit,
  notes: ReplayNotes,
  find: FindRecord = locate,
): { edit: TableEdit; text: string } | undefined {
  switch (edit.kind) {
    case 'cells':
      return setCells(doc, edit.cells, notes, find)
    case 'addColumn':
      if (doc.headerRecord < 0) return { edit, text: doc.text + encodeField(doc, edit.name, false) + doc.eol }
      return { edit, text: applySplices(doc.text, spliceAddColumn(doc, edit.name)) }
    case 'insertRow': {
      if (!doc.values.length) {
        notes.lost++
        return undefined
      }
      const found = find(doc, edit.ref) ?? whereItWas(doc, edit.ref)
      if (!found.exact) notes.byPosition++
      const ref = { record: found.record, key: recordKey(doc, found.record) }
      const where = found.record > doc.headerRecord ? edit.where : 'below'
      return { edit: { ...edit, ref, where }, text: applySplices(doc.text, [spliceInsertRow(doc, found.record, where)]) }
    }
    case 'deleteRows': {
      const records = new Set<number>()
      const refs: RecordRef[] = []
      for (const ref of edit.refs) {
        const found = find(doc, ref)
        // Keep rows that somebody has changed meanwhile.
        if (found?.exact && !records.has(found.record)) {
          records.add(found.record)
          refs.push({ record: found.record, key: ref.key })
        } else notes.lost++
      }
      return { edit: { ...edit, refs }, text: applySplices(doc.text, spliceDeleteRows(doc, records)) }
    }
    case 'restoreRows': {
      const runs = edit.runs.map(({ above, rows }) => ({ record: (find(doc, above) ?? whereItWas(doc, above)).record, rows }))
      const restated = runs.map(({ record, rows }) => ({ above: { record, key: recordKey(doc, record) }, rows }))
      return { edit: { ...edit, runs: restated }, text: applySplices(doc.text, spliceRestoreRows(doc, runs)) }
    }
    case 'dropColumn': {
      const column = widthOf(doc) - 1
      const isSame = doc.values[doc.headerRecord]?.[column] === edit.name && !doc.rowRecords.some((record) => doc.values[record]?.[column])
      if (!isSame) return undefined
      const splices = column ? spliceDropColumn(doc) : doc.rowRecords.length ? [] : spliceDeleteRows(doc, [doc.headerRecord])
      return { edit, text: applySplices(doc.text, splices) }
    }
  }
}

/** For inserted rows, which overwrite nothing. If the row next to them is gone, they go where it was. */
const whereItWas = (doc: ParsedCsv, { record }: RecordRef): Found => ({ record: Math.min(record, doc.values.length - 1), exact: false })

function setCells(doc: ParsedCsv, changes: readonly CellChange[], notes: ReplayNotes, find: FindRecord): { edit: TableEdit; text: string } {
  const header = doc.values[doc.headerRecord] ?? []
  const located = new Map<string, Found | undefined>()
  const byRecord = new Map<number, Map<number, string>>()
  const cells: CellChange[] = []
  const idOf = ({ ref }: CellChange) => `${ref.record}:${ref.key}`
  const isWritten = new Map<string, boolean>()
  for (const change of changes) {
    const id = idOf(change)
    if (!located.has(id)) located.set(id, find(doc, change.ref))
    const found = located.get(id)
    if (!found) {
      if (!isWritten.has(id))
        isWritten.set(
          id,
          hasChanges(
            doc,
            changes.filter((other) => idOf(other) === id),
          ),
        )
      if (isWritten.get(id)) continue
      notes.lost++
      if (change.value) notes.lostWords.push(change.value)
      continue
    }
    const { record } = found
    let { column } = change
    if ((header[column] ?? '') !== change.header) {
      const moved = header.indexOf(change.header)
      if (moved >= 0) column = moved
      notes.byPosition++
    }

    const now = doc.values[record]?.[column] ?? ''
    if (now === change.value) continue
    if (now !== change.before) notes.keptYours++
    let ofRecord = byRecord.get(record)
    if (!ofRecord) byRecord.set(record, (ofRecord = new Map()))
    ofRecord.set(column, change.value)
    cells.push({ ...change, ref: { record, key: recordKey(doc, record) }, column, before: now })
  }
  const splices = [...byRecord].flatMap(([record, ofRecord]) => spliceCells(doc, record, ofRecord))
  return { edit: { kind: 'cells', cells }, text: applySplices(doc.text, splices) }
}

/** Whether the file already contains these changes of a row: the row is at its place and has no other differences. */
function hasChanges(doc: ParsedCsv, changes: readonly CellChange[]): boolean {
  const [first] = changes
  const now = first && doc.values[first.ref.record]
  if (!now) return false
  const expected = parseCsv(first.ref.key, doc.delimiter).values[0] ?? []
  for (const { column, value } of changes) expected[column] = value
  return now.length === expected.length && now.every((value, column) => value === (expected[column] ?? ''))
}

/** Repeats edits on another version of the table. Their records are found by their text. */
export function replayEdits(doc: ParsedCsv, edits: readonly TableEdit[]): { doc: ParsedCsv; edits: TableEdit[]; notes: ReplayNotes } {
  const notes = noNotes()
  const restated: TableEdit[] = []
  let now = doc
  for (const edit of edits) {
    const made = applyEdit(now, edit, notes)
    if (!made) continue
    restated.push(made.edit)
    if (made.text !== now.text) now = parseAfter(now, made.text)
  }
  return { doc: now, edits: restated, notes }
}
