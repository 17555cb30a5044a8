import { changedStretch } from '../../../../../shared/text-edits.ts'
import { mergeLines } from '../../../../../shared/text-merge/merge-lines.ts'
import { baseOfWriter } from '../../../../../shared/text-merge/read-before-writing.ts'
import { editsFor, withDelimiter } from '../../../../../shared/delimited-text/change-form.ts'
import { changedCells } from '../../../../../shared/delimited-text/changed-cells.ts'
import { delimiterOf } from '../../../../../shared/delimited-text/delimiter-of.ts'
import {
  applyEdit,
  findIn,
  type FindRecord,
  insertedRecord,
  noNotes,
  type RecordRef,
  refOf,
  replayEdits,
  rowsAtEnd,
  type ReplayNotes,
  type TableEdit,
} from '../../../../../shared/delimited-text/edits.ts'
import { mergeTables } from '../../../../../shared/delimited-text/merge-tables.ts'
import type { Tables } from '../../../../../shared/delimited-text/our-changes.ts'
import { parseAfter } from '../../../../../shared/delimited-text/parse-after.ts'
import { parseCsv, recordKey, widthOf, type ParsedCsv } from '../../../../../shared/delimited-text/parse-csv.ts'
import { withoutOthersChanges, undoOf } from '../../../../../shared/delimited-text/undo-of.ts'
import { createFileSession, type FileSession, type FileSessionOptions } from '../../../../common/files/live/file-session.ts'
import { createLeftBehind } from '../../../../common/files/live/left-behind.ts'
import { mayBeCut } from '../../../../common/files/live/read-whole.ts'
import type { ReadText } from '../../../../common/files/live/text-files.ts'

type CsvSessionOptions = FileSessionOptions & {
  doc: ParsedCsv
  initial: Pick<ReadText, 'version'>
  /** Called with the table to show, and with the cells to highlight because another writer changed them. */
  onChange: (doc: ParsedCsv, lit?: ReadonlySet<string>) => void
  /** Reports what happened to the person's edits when another writer changed the file. */
  onNotes: (notes: ReplayNotes) => void
  /** Called when an undo leaves cells as they are, because somebody has changed them since or moved them among identical rows. */
  onStayed: () => void
}

export type CsvSession = Omit<FileSession, 'edited' | 'keep'> & {
  /** Makes an edit. `seen` is the version whose record numbers the edit uses. Returns the number of a row that was added. */
  edit: (edit: TableEdit, seen?: ParsedCsv) => number | undefined
  /**
   * Writes a pasted block into cells of the version `seen`, as one step of undo. What has no record or column gets new ones at the end of the
   * table. Returns the numbers of the new rows.
   */
  paste: (block: PastedBlock, seen: ParsedCsv) => number[]
  /** Keeps a cell that is still being typed, in case the app ends before it becomes an edit. */
  draft: (edit: TableEdit | undefined) => void
  /** Whether edits would change anything. */
  lacks: (edits: readonly TableEdit[]) => boolean
  /** Restores edits that an earlier editor left unsaved. */
  putBack: (edits: readonly TableEdit[]) => void
  redo: () => void
  undo: () => void
}

type PastedBlock = { lines: readonly (readonly string[])[]; records: readonly number[]; columns: readonly number[] }

/** A save: the table before it. */
type Saved = { before: ParsedCsv }

/** Each step is a list of edits that are applied together, in this order. */
type History = { undos: TableEdit[][]; redos: TableEdit[][] }

const MAX_UNDO = 200

/** What can be undone in the tables that the person has changed in this window. */
const leftHistories = createLeftBehind<History & { of: ParsedCsv }>()

/** Keeps a table and its file in sync while the person edits the table and others write the file. */
export function createCsvSession({ initial, onChange, onNotes, onStayed, ...options }: CsvSessionOptions): CsvSession {
  /** The table on screen: the version on disk plus the unsaved edits. */
  let doc = options.doc
  let disk = { doc, version: initial.version }
  let unsaved: TableEdit[] = []
  let draft: TableEdit | undefined
  const left = leftHistories.take(options.hostPath)
  let { redos, undos }: History = left ? historyFor(doc, left) : { undos: [], redos: [] }

  const { edited, keep, ...session } = createFileSession<Saved>(
    {
      version: () => disk.version,
      whole: () => doc.text,
      isCut: (content) => mayBeCut(content, { text: () => disk.doc.text, end: (chars) => disk.doc.text.slice(-chars) }),
      isUnsaved: () => unsaved.length > 0 || doc.text !== disk.doc.text,
      hasDraft: () => draft !== undefined,
      unsavedEdits: ({ hasFailed }) => ({
        baseVersion: disk.version,
        edits: draft ? [...unsaved, draft] : unsaved,
        ...(hasFailed && !draft && { base: disk.doc.text, content: [changedStretch(disk.doc.text, doc.text)] }),
      }),
      nextSave() {
        const [saved, before, count] = [doc, disk.doc, unsaved.length]
        if (saved.text === before.text) {
          unsaved = []
          return undefined
        }
        return {
          content: [changedStretch(before.text, saved.text)],
          written(version) {
            disk = { doc: saved, version }
            unsaved = unsaved.slice(count)
            return { before }
          },
        }
      },
      takeIn({ content, version }, unread) {
        // Another program may have saved the table with another delimiter.
        const delimiter = delimiterOf(options.hostPath, content)
        const [shown, last] = [doc, disk.doc].map((table) => withDelimiter(table, delimiter))
        const theirs = parseAfter(last, content)
        const base = baseOf(theirs, [...unread.map(({ before }) => withDelimiter(before, delimiter)), last])
        const merged = mergeTables({ base, ours: shown, theirs }) ?? mergedLines({ base, ours: shown, theirs })
        ;({ redos, undos } = historyFor(merged.doc, { of: doc, redos, undos }))
        doc = merged.doc
        disk = { doc: theirs, version }
        unsaved = doc.text === theirs.text ? [] : merged.edits
        onChange(doc, changedCells(shown, doc))
        onNotes(merged.notes)
      },
    },
    options,
  )

  /** Returns the edit as it was applied and the edit that undoes it, or undefined if nothing changed. */
  function make(edit: TableEdit, find?: FindRecord): { edit: TableEdit; undo: TableEdit } | undefined {
    const notes = noNotes()
    const before = doc
    const made = applyEdit(before, edit, notes, find)
    // Another writer changed the table before this edit was applied.
    if (notes.keptYours || notes.byPosition || notes.lost) onNotes(notes)
    if (!made || made.text === before.text) return undefined
    doc = parseAfter(before, made.text)
    unsaved = [...unsaved, made.edit]
    onChange(doc)
    edited()
    return { edit: made.edit, undo: undoOf(made.edit, before, doc) }
  }
  function edit(given: TableEdit, seen = doc) {
    const find = seen === doc ? undefined : findIn(seen, doc)
    const missing = find && given.kind === 'cells' ? given.cells.flatMap(({ ref }) => (find(doc, ref) ? [] : ref)) : []
    const merged = missing.length ? editsSince(seen, given, missing) : undefined
    const made = (merged ?? [given]).flatMap((one) => make(one, missing.length ? undefined : find) ?? [])
    if (!made.length) return undefined
    addStep(made.map(({ undo }) => undo).toReversed())
    const [{ edit: first }] = made
    return first.kind === 'insertRow' ? doc.rowRecords.indexOf(insertedRecord(first)) : undefined
  }
  /** A row in which the person writes may have been empty until now, so that nothing tells it from others. Its words get a row of their own. */
  function editsSince(seen: ParsedCsv, given: TableEdit, missing: readonly RecordRef[]): TableEdit[] | undefined {
    const refs = missing.filter(({ record }) => !seen.values[record].some(Boolean))
    const [base, ours] = [{ kind: 'deleteRows', refs } as const, given].map((one) => replayEdits(seen, [one]).doc)
    return mergeTables({ base, ours, theirs: doc })?.edits
  }

  function addStep(undo: TableEdit[]) {
    undos = [...undos, undo].slice(-MAX_UNDO)
    redos = []
  }

  /** Applies a step of undo or redo. Returns the one that reverts it. */
  function takeBack(step: readonly TableEdit[] = []): TableEdit[] {
    const back = step.flatMap((edit) => {
      const own = withoutOthersChanges(doc, edit)
      if (edit.kind === 'cells' && own.kind === 'cells' && own.cells.length < edit.cells.length) onStayed()
      return make(own)?.undo ?? []
    })
    return back.toReversed()
  }

  function paste({ columns, lines, records }: PastedBlock, seen: ParsedCsv): number[] {
    const find = seen === doc ? undefined : findIn(seen, doc)
    const places = records.map((record) => (find ? find(doc, refOf(seen, record))?.record : record))
    const undo: TableEdit[] = []
    const apply = (edit: TableEdit) => {
      const made = make(edit)
      if (made) undo.unshift(made.undo)
    }

    // Empty cells at the edge of the block need no new columns.
    const width = Math.max(0, ...lines.map((line) => line.findLastIndex(Boolean) + 1))
    const columnOf = [...columns]
    while (columnOf.length < width) {
      columnOf.push(widthOf(doc))
      apply({ kind: 'addColumn', name: `Column ${widthOf(doc) + 1}` })
    }
    const header = doc.values[doc.headerRecord] ?? []
    const cells = lines.flatMap((line, index) => {
      const record = places[index]
      if (record === undefined) return []
      return line.slice(0, columnOf.length).map((value, at) => {
        const column = columnOf[at] ?? 0
        return { ref: refOf(doc, record), column, header: header[column] ?? '', before: doc.values[record]?.[column] ?? '', value }
      })
    })
    if (cells.length) apply({ kind: 'cells', cells })

    const added = lines.filter((_, index) => places[index] === undefined)
    if (added.length) {
      const rows = added.map((line) => {
        const values = Array.from({ length: widthOf(doc) }, () => '')
        for (const [at, column] of columnOf.entries()) values[column] = line[at] ?? ''
        return values
      })
      apply(rowsAtEnd(doc, rows))
    }
    if (undo.length) addStep(undo)
    return added.map((_, index) => doc.rowRecords.length - added.length + index)
  }

  return {
    ...session,
    edit,
    paste,
    draft(next) {
      draft = next
      keep()
    },
    lacks: (edits) => replayEdits(doc, edits).doc.text !== doc.text,
    putBack: (edits) => edits.forEach((one) => edit(one)),
    async destroy() {
      await session.destroy()
      if (undos.length + redos.length) leftHistories.leave(session.path(), { of: headerOf(doc), redos, undos })
    },
    redo() {
      const made = takeBack(redos.pop())
      if (made.length) undos = [...undos, made]
    },
    undo() {
      const made = takeBack(undos.pop())
      if (made.length) redos = [...redos, made]
    },
  }
}

/** The last of these tables, each saved over the one before it, that the other writer had read. */
function baseOf(theirs: ParsedCsv, tables: readonly ParsedCsv[]): ParsedCsv {
  const [first, ...more] = tables.slice(1).map(({ text }, index) => ({ had: tables[index].text, has: text }))
  const known = new Map([...tables, theirs].map((table) => [table.text, table]))
  const read = (text: string) => known.get(text) ?? theirs
  return first ? read(baseOfWriter(theirs.text, [first, ...more], read)) : tables[0]
}

/** A table with only the names of the columns. */
const headerOf = (doc: ParsedCsv) => parseCsv(doc.headerRecord < 0 ? '' : recordKey(doc, doc.headerRecord), doc.delimiter)

/** States the steps for another version of the table. */
function historyFor(doc: ParsedCsv, { of, redos, undos }: History & { of: ParsedCsv }): History {
  const change = editsFor(of, doc)
  return { undos: undos.map((step) => step.map(change)), redos: redos.map((step) => step.map(change)) }
}

/** If the two can't be merged, the person's table stays. */
function mergedLines({ base, ours, theirs }: Tables): ReturnType<typeof replayEdits> {
  const text = mergeLines({ base: base.text, ours: ours.text, theirs: theirs.text })
  return {
    doc: text === undefined ? ours : parseAfter(ours, text),
    edits: [],
    notes: { ...noNotes(), ...(text === undefined && { refused: theirs.text }) },
  }
}
