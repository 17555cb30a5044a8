import { parseAfter } from './parse-after.ts'
import { hasKey, type ParsedCsv, recordKey, widthOf } from './parse-csv.ts'
import {
  applySplices,
  encodeField,
  spliceAddColumn,
  spliceCells,
  spliceDeleteRows,
  spliceDropColumn,
  spliceInsertRow,
  spliceRestoreRows,
} from './splices.ts'

/** A record of the version an edit was made against: its index there, and its text. */
export type RecordRef = { record: number; key: string }

export type CellChange = {
  ref: RecordRef
  column: number
  /** What the header said over that column, and what the cell held, when the change was made. */
  header: string
  before: string
  value: string
}

/** What a person does to a table. Renaming a column is a change to a cell of the header. */
export type TableEdit =
  | { kind: 'cells'; cells: CellChange[] }
  | { kind: 'addColumn'; name: string }
  | { kind: 'insertRow'; ref: RecordRef; where: 'above' | 'below' }
  | { kind: 'deleteRows'; refs: RecordRef[] }
  /** Takes back that rows were deleted: each run of them goes below the record that stood before it. */
  | { kind: 'restoreRows'; runs: { above: RecordRef; rows: string[] }[] }
  /** Takes back that a column was added, unless somebody has written into it. */
  | { kind: 'dropColumn'; name: string }

/** What became of edits that were made again over another writer's version. */
export type ReplayNotes = {
  /** Cells that the other writer changed too: the person's value won. */
  keptYours: number
  /** Edits placed by position, or under a header that moved. */
  byPosition: number
  /** Edits that found no place. */
  lost: number
}

export const noNotes = (): ReplayNotes => ({ keptYours: 0, byPosition: 0, lost: 0 })

/**
 * Finds a record again: by its text, the nearest copy first, else by its position.
 * The header is only ever found by its text. Records in `taken` are passed over.
 */
export function locate(
  doc: ParsedCsv,
  { key, record }: RecordRef,
  taken?: ReadonlySet<number>,
): { record: number; exact: boolean } | undefined {
  const count = doc.values.length
  if (record < count && !taken?.has(record) && hasKey(doc, record, key)) return { record, exact: true }
  const nearest = nearestTo(record, recordsByKey(doc).get(key) ?? [], taken)
  if (nearest !== undefined) return { record: nearest, exact: true }
  // Nor above the header: a value there would become the header.
  return record < count && record > doc.headerRecord ? { record, exact: false } : undefined
}

const indexes = new WeakMap<ParsedCsv, Map<string, number[]>>()

/** Made when the first record has to be looked for: a long paste may look for thousands. */
function recordsByKey(doc: ParsedCsv): Map<string, number[]> {
  const known = indexes.get(doc)
  if (known) return known
  const index = new Map<string, number[]>()
  for (const record of doc.values.keys()) {
    const key = recordKey(doc, record)
    const same = index.get(key)
    if (same) same.push(record)
    else index.set(key, [record])
  }
  indexes.set(doc, index)
  return index
}

/** Of records in their order, the nearest one; the later of two that are as near. */
function nearestTo(record: number, records: readonly number[], taken?: ReadonlySet<number>): number | undefined {
  let [low, high] = [0, records.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if ((records[middle] ?? 0) < record) low = middle + 1
    else high = middle
  }
  low--
  while (low >= 0 || high < records.length) {
    const isLater = low < 0 || (records[high] ?? Infinity) - record <= record - (records[low] ?? 0)
    const found = records[isLater ? high++ : low--]
    if (found !== undefined && !taken?.has(found)) return found
  }
  return undefined
}

/** Makes one edit over a version of the file, and restates it for that version; counts into `notes`. */
export function applyEdit(doc: ParsedCsv, edit: TableEdit, notes: ReplayNotes): { edit: TableEdit; text: string } | undefined {
  switch (edit.kind) {
    case 'cells':
      return setCells(doc, edit.cells, notes)
    case 'addColumn':
      if (doc.headerRecord < 0) return { edit, text: doc.text + encodeField(doc, edit.name, false) + doc.eol }
      return { edit, text: applySplices(doc.text, spliceAddColumn(doc, edit.name)) }
    case 'insertRow': {
      const found = locate(doc, edit.ref)
      if (!found) {
        notes.lost++
        return undefined
      }
      if (!found.exact) notes.byPosition++
      const ref = { record: found.record, key: recordKey(doc, found.record) }
      return { edit: { ...edit, ref }, text: applySplices(doc.text, [spliceInsertRow(doc, found.record, edit.where)]) }
    }
    case 'deleteRows': {
      // Two rows with the same text are two rows to delete, wherever they are found.
      const records = new Set<number>()
      const refs: RecordRef[] = []
      for (const ref of edit.refs) {
        const found = locate(doc, ref, records)
        if (found?.exact) {
          records.add(found.record)
          refs.push({ record: found.record, key: ref.key })
        } else notes.lost++
      }
      return { edit: { ...edit, refs }, text: applySplices(doc.text, spliceDeleteRows(doc, records)) }
    }
    case 'restoreRows': {
      const runs = edit.runs.map(({ above, rows }) => ({ record: locate(doc, above)?.record ?? doc.values.length - 1, rows }))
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

function setCells(doc: ParsedCsv, changes: readonly CellChange[], notes: ReplayNotes): { edit: TableEdit; text: string } {
  const header = doc.values[doc.headerRecord] ?? []
  const located = new Map<string, ReturnType<typeof locate>>()
  const byRecord = new Map<number, Map<number, string>>()
  const cells: CellChange[] = []
  for (const change of changes) {
    const id = `${change.ref.record}:${change.ref.key}`
    if (!located.has(id)) located.set(id, locate(doc, change.ref))
    const found = located.get(id)
    if (!found) {
      notes.lost++
      continue
    }
    const { record } = found
    let { column } = change
    if ((header[column] ?? '') !== change.header) {
      const moved = header.indexOf(change.header)
      if (moved >= 0) column = moved
      notes.byPosition++
    } else if (!found.exact) notes.byPosition++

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

/** Makes the edits that are not on disk yet again, over what another writer left there. */
export function replayEdits(theirs: ParsedCsv, edits: readonly TableEdit[]): { doc: ParsedCsv; edits: TableEdit[]; notes: ReplayNotes } {
  const notes = noNotes()
  const restated: TableEdit[] = []
  let doc = theirs
  for (const edit of edits) {
    const made = applyEdit(doc, edit, notes)
    if (!made) continue
    restated.push(made.edit)
    if (made.text !== doc.text) doc = parseAfter(doc, made.text)
  }
  return { doc, edits: restated, notes }
}
