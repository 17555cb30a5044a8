import type { TextEdit } from '../../../../shared/text-edits.ts'
import { changedCells } from '../../../lib/delimited-text/changed-cells.ts'
import {
  applyEdit,
  followRecords,
  insertedRecord,
  noNotes,
  replayEdits,
  type ReplayNotes,
  type TableEdit,
} from '../../../lib/delimited-text/edits.ts'
import { parseAfter } from '../../../lib/delimited-text/parse-after.ts'
import { recordKey, type ParsedCsv } from '../../../lib/delimited-text/parse-csv.ts'
import { withoutOthersChanges, undoOf } from '../../../lib/delimited-text/undo-of.ts'
import type { LiveSession } from '../../../lib/live-files/open-editors.ts'
import { createFileWriter } from '../../../lib/live-files/file-writer.ts'
import { createWholeReader, LOOK_AGAIN_MS, mayBeCut } from '../../../lib/live-files/read-whole.ts'
import { createSaveQueue, type OnSaveStatus } from '../../../lib/live-files/save-queue.ts'
import type { ReadText, TextFiles } from '../../../lib/live-files/text-files.ts'
import type { EditKeeper } from '../../../lib/live-files/unsaved-edits.ts'
import { SAVE_AGAIN_MS } from '../../../../shared/save-pace.ts'

type CsvSessionOptions = {
  doc: ParsedCsv
  files: TextFiles
  hostPath: string
  initial: Pick<ReadText, 'version'>
  /** Keeps edits until they have been saved to the file. */
  keeper?: EditKeeper
  /** Called with the table to show, and with the cells to highlight because another writer changed them. */
  onChange: (doc: ParsedCsv, lit?: ReadonlySet<string>) => void
  /** Reports what happened to the person's edits when another writer changed the file. */
  onNotes: (notes: ReplayNotes) => void
  /** Called when an undo leaves cells as they are, because somebody has changed them since or moved them among identical rows. */
  onStayed: () => void
  onStatus: OnSaveStatus
  onUnsaveable: () => void
}

export type CsvSession = LiveSession & {
  /** Makes an edit. `seen` is the version whose record numbers the edit uses. Returns the number of a row that was added. */
  edit: (edit: TableEdit, seen?: ParsedCsv) => number | undefined
  /** Keeps a cell that is still being typed, in case the app ends before it becomes an edit. */
  draft: (edit: TableEdit | undefined) => void
  /** Whether edits would change anything. */
  lacks: (edits: readonly TableEdit[]) => boolean
  /** Restores edits that an earlier editor left unsaved. */
  putBack: (edits: readonly TableEdit[]) => void
  redo: () => void
  /** Saves at the person's request, which also restores a file that was deleted. */
  saveAgain: () => void
  undo: () => void
}

const MAX_UNDO = 200
/** A person who typed this recently is still looking at the same place. */
const WRITING_MS = 10_000

/** Keeps a table and its file in sync while the person edits the table and others write the file. */
export function createCsvSession(options: CsvSessionOptions): CsvSession {
  const { files, hostPath, keeper, onChange, onNotes, onStatus, onStayed, onUnsaveable } = options
  /** The table on screen: the version on disk plus the unsaved edits. */
  let doc = options.doc
  let disk = { doc, version: options.initial.version }
  let unsaved: TableEdit[] = []
  const writer = createFileWriter<{ before: ParsedCsv; edits: TableEdit[] }>({ files, hostPath, whole: () => doc.text })
  let draft: TableEdit | undefined
  let undos: TableEdit[] = []
  let redos: TableEdit[] = []
  let isEnded = false
  let editedAt = 0
  let lookingAgain: ReturnType<typeof setTimeout> | undefined
  const readWhole = createWholeReader({
    files,
    hostPath,
    isCut: (content) => mayBeCut(content, { text: () => disk.doc.text, end: (chars) => disk.doc.text.slice(-chars) }),
    isTyping: () => Date.now() - editedAt < WRITING_MS,
  })
  const queue = createSaveQueue({ label: `Table of ${hostPath}`, onStatus, save })

  function keep() {
    if (!unsaved.length && !draft) return keeper?.forget()
    return keeper?.keep(() => ({ baseVersion: disk.version, edits: draft ? [...unsaved, draft] : unsaved }))
  }

  /** Returns the edit as it was applied and the edit that undoes it, or undefined if nothing changed. */
  function make(edit: TableEdit, seen = doc): { edit: TableEdit; undo: TableEdit } | undefined {
    const notes = noNotes()
    const before = doc
    const made = applyEdit(before, edit, notes, seen === before ? undefined : followRecords(seen, before).find)
    // Another writer changed the table before this edit was applied.
    if (notes.keptYours || notes.byPosition || notes.lost) onNotes(notes)
    if (!made || made.text === before.text) return undefined
    doc = parseAfter(before, made.text)
    unsaved = [...unsaved, made.edit]
    editedAt = Date.now()
    onChange(doc)
    keep()
    queue.schedule()
    return { edit: made.edit, undo: undoOf(made.edit, before, doc) }
  }
  function edit(given: TableEdit, seen?: ParsedCsv) {
    const made = make(given, seen)
    if (!made) return undefined
    undos = [...undos, made.undo].slice(-MAX_UNDO)
    redos = []
    return made.edit.kind === 'insertRow' ? doc.rowRecords.indexOf(insertedRecord(made.edit)) : undefined
  }

  /** Applies an undo or a redo. */
  function takeBack(edit: TableEdit | undefined) {
    const own = edit && withoutOthersChanges(doc, edit)
    if (edit?.kind === 'cells' && own?.kind === 'cells' && own.cells.length < edit.cells.length) onStayed()
    return own && make(own)
  }

  async function save() {
    const [saved, before, count] = [doc, disk, unsaved.length]
    if (saved.text !== before.doc.text) {
      onStatus('saving')
      const content = [changedStretch(before.doc.text, saved.text)]
      const answer = await writer.write({ baseVersion: before.version, content })
      if (!answer.ok) {
        const read = await readWhole({ ...answer, saveable: true })
        if (read) await takeIn(read)
        return queue.schedule(read ? SAVE_AGAIN_MS : LOOK_AGAIN_MS)
      }
      writer.saved(answer.version, { before: before.doc, edits: unsaved.slice(0, count) })
      disk = { doc: saved, version: answer.version }
    }
    unsaved = unsaved.slice(count)
    keep()
    return onStatus(unsaved.length ? 'unsaved' : 'saved')
  }

  async function pull() {
    const newer = isEnded ? null : await files.readNewer(hostPath, disk.version)
    const read = newer && (await readWhole(newer))
    if (isEnded || read === null) return
    if (!read) {
      clearTimeout(lookingAgain)
      lookingAgain = setTimeout(() => void queue.pull(pull), LOOK_AGAIN_MS)
      return
    }
    if (read.saveable) await takeIn(read)
    else onUnsaveable()
  }

  async function takeIn({ content, version }: ReadText) {
    if (version === disk.version) return
    const theirs = parseAfter(disk.doc, content)
    const shown = doc
    const unread = unreadEdits(theirs, version)
    const replayed = replayEdits(theirs, [...unread.edits, ...unsaved], unread.base)
    doc = replayed.doc
    disk = { doc: theirs, version }
    writer.forgetSaves()
    unsaved = doc.text === theirs.text ? [] : replayed.edits
    onChange(doc, changedCells(shown, doc))
    onNotes(replayed.notes)
    keep()
    if (unsaved.length) queue.schedule()
    else onStatus('saved')
  }

  /** Finds the saved edits that the other writer hadn't read. Its text is then closer to an earlier version of the file. */
  function unreadEdits(theirs: ParsedCsv, version: string): { base: ParsedCsv; edits: TableEdit[] } {
    const recent = writer.unreadBy(version)
    if (!recent.length) return { base: disk.doc, edits: [] }
    const written = countRecords(theirs)
    let nearest = { index: recent.length, difference: differenceOf(written, disk.doc) }
    for (let index = recent.length - 1; index >= 0; index--) {
      const difference = differenceOf(written, recent[index]?.before ?? disk.doc)
      if (difference < nearest.difference) nearest = { index, difference }
    }
    return { base: recent[nearest.index]?.before ?? disk.doc, edits: recent.slice(nearest.index).flatMap(({ edits }) => edits) }
  }

  return {
    edit,
    draft(next) {
      draft = next
      keep()
    },
    flush: queue.flush,
    pull({ isChosen } = {}) {
      if (isChosen) writer.forgetSaves()
      return queue.pull(pull)
    },
    lacks: (edits) => replayEdits(doc, edits).doc.text !== doc.text,
    putBack: (edits) => edits.forEach((left) => edit(left)),
    redo() {
      const made = takeBack(redos.pop())
      if (made) undos = [...undos, made.undo]
    },
    saveAgain() {
      writer.bringBack()
      queue.schedule(0)
    },
    undo() {
      const made = takeBack(undos.pop())
      if (made) redos = [...redos, made.undo]
    },
    async destroy() {
      await queue.flush()
      isEnded = true
      writer.end()
      clearTimeout(lookingAgain)
      queue.cancel()
      keeper?.end()
    },
  }
}

/** The part that differs between two texts, without their common beginning and end. */
export function changedStretch(before: string, after: string): TextEdit {
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from++
  let end = 0
  while (end < shorter - from && before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end)) end++
  return { from, to: before.length - end, insert: after.slice(from, after.length - end) }
}

function countRecords(doc: ParsedCsv): Map<string, number> {
  const counts = new Map<string, number>()
  for (const record of doc.values.keys()) {
    const key = recordKey(doc, record)
    counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  return counts
}

/** Counts the records that only one of the two has. */
function differenceOf(written: ReadonlyMap<string, number>, doc: ParsedCsv): number {
  const left = new Map(written)
  let difference = 0
  for (const record of doc.values.keys()) {
    const key = recordKey(doc, record)
    const count = left.get(key) ?? 0
    if (count) left.set(key, count - 1)
    else difference++
  }
  for (const count of left.values()) difference += count
  return difference
}
