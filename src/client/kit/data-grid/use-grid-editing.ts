import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'
import { registerOpenField } from '../tools/open-fields.ts'
import { typesCharacter } from '../tools/types-character.ts'
import { undoKeyOf } from '../undo/undo-keys.ts'
import { fromClipboard } from './clipboard-text.ts'
import { clampPosition, only, steppedFrom, type Bounds, type GridStep, type Position, type Selection } from './selection.ts'
import { NEW_ROW, type GridChange, type GridEditing } from './types.ts'
import type { ColumnOf, PlaceOf } from './use-followed-rows.ts'
import type { GridView } from './use-grid-view.ts'

const MODIFIERS = new Set(['Alt', 'AltGraph', 'Control', 'Meta', 'Shift'])

/** The row of a column's name while it is being edited. */
export const HEADER_ROW = -1

/**
 * The cell being edited: its position on screen and in the table, and its text at the start. It keeps the `edit` that came with these rows,
 * because the caller may show others by the time of the commit.
 */
type Written = Position & {
  rowNumber: number
  source: number
  before: string
  draft: string
  edit: GridEditing
  isNewRow: boolean
  /** It was begun by typing into the selected cell. */
  isTyped: boolean
}

type GridEditingOptions = {
  bounds: Bounds | undefined
  edit: GridEditing | undefined
  names: readonly string[]
  selection: Selection | undefined
  select: (selection: Selection) => void
  view: GridView
}

/** Typing, clearing and pasting. Does nothing without the caller's `edit`. */
export function useGridEditing({ bounds, edit, names, select, selection, view }: GridEditingOptions) {
  const [written, setWritten] = useState<Written>()
  // Committing removes the field, which then loses the focus and would commit again.
  const current = useRef<Written>(undefined)
  const write = (next: Written | undefined) => {
    current.current = next
    setWritten(next)
  }
  const { columns, rows } = view
  const shown = { rowCount: rows.length, columnCount: columns.length }
  /** The column in which the person began to go on with Tab. */
  const runFrom = useRef<number>(undefined)
  /**
   * A row that was removed while the person wrote in it, and the position of the row that moved up there. What else the person writes in
   * that row must not change the other one.
   */
  const removed = useRef<Pick<Written, 'row' | 'rowNumber' | 'edit'>>(undefined)
  /** A cell in a row that isn't drawn yet. */
  const awaited = useRef<Position>(undefined)
  useLayoutEffect(() => {
    if (awaited.current) view.scrollTo(awaited.current)
    awaited.current = undefined
    // oxlint-disable-next-line react/exhaustive-deps -- Only another list of rows can draw it.
  }, [rows])
  const goOn = (step: GridStep, from: Position, rowCount = rows.length) => {
    if (step.key === 'Tab') runFrom.current ??= from.column
    const isRemoved = removed.current?.row === from.row
    const next = steppedFrom(from, step, runFrom.current, { ...shown, rowCount: rowCount + Number(isRemoved) })
    if (step.key !== 'Tab') runFrom.current = undefined
    // In the next row, the person begins again with its first cell.
    else if (next.row > from.row) runFrom.current = next.column
    if (next.row !== from.row) removed.current = undefined
    // The next row has moved up.
    const target = isRemoved && next.row > from.row ? { ...next, row: from.row } : next
    select(only(target))
    if (target.row < rows.length) view.scrollTo(target)
    else awaited.current = target
  }

  const tellDraft = ({ before, draft, edit: caller, row, rowNumber, source }: Written) => {
    if (row !== HEADER_ROW) caller.onDraft?.({ row: rowNumber, column: source, value: draft, before })
  }
  function handOver({ before, draft, edit: caller, isNewRow, row, rowNumber, source }: Written) {
    if (draft !== before) {
      if (row === HEADER_ROW) caller.onRenameColumn(source, draft)
      else if (isNewRow) caller.onPaste({ lines: [[draft]], rows: [], columns: [source] })
      else caller.onChange([{ row: rowNumber, column: source, value: draft, before }])
    }
    caller.onDraft?.(undefined)
  }
  // The table or its whole window may close while a cell is being edited.
  useLayoutEffect(
    () => () => {
      if (current.current) handOver(current.current)
      current.current = undefined
    },
    [],
  )
  const isWriting = written !== undefined
  const commitOnLeave = useEffectEvent(() => commitEdit())
  useEffect(() => (isWriting ? registerOpenField(() => commitOnLeave()) : undefined), [isWriting])

  function endRun() {
    runFrom.current = undefined
    removed.current = undefined
  }

  function startEdit(position: Position, draft?: string) {
    const column = columns[position.column]
    const row = rows[position.row]
    if (!edit || !column || (!row && position.row !== HEADER_ROW)) return
    const source = Number(column.id)
    const before = row ? (row.original[source] ?? '') : (names[source] ?? '')
    view.scrollTo(position)
    if (row && selection?.isOffered) select(only(position))
    const isNewRow = row?.original === NEW_ROW
    const isTyped = draft !== undefined
    const seen = { ...position, rowNumber: row?.index ?? HEADER_ROW, source, before, draft: draft ?? before, edit, isNewRow, isTyped }
    const gone = removed.current?.row === position.row ? removed.current : undefined
    const begun = gone ? { ...seen, ...gone, before: '', draft: draft ?? '', isNewRow: false } : seen
    write(begun)
    if (isTyped) tellDraft(begun)
  }

  /** A click on another cell also ends a word of an input method. The next keys then belong there. */
  function writeComposed(position: Position, text: string) {
    startEdit(position, text)
    const focus = selection && clampPosition(selection.focus, shown)
    if (focus?.row !== position.row || focus.column !== position.column) commitEdit()
  }

  function commitEdit(step?: GridStep) {
    const done = current.current
    if (!done) return
    write(undefined)
    handOver(done)
    if (!step) return
    const isAdded = done.isNewRow && done.draft !== done.before
    goOn(step, { row: Math.max(done.row, 0), column: done.column }, rows.length + Number(isAdded))
    view.scroller?.focus({ preventScroll: true })
  }

  function cancelEdit() {
    current.current?.edit.onDraft?.(undefined)
    removed.current = undefined
    write(undefined)
    view.scroller?.focus({ preventScroll: true })
  }

  function clearBlock() {
    if (!bounds) return
    const changes: GridChange[] = []
    for (const row of rows.slice(bounds.firstRow, bounds.lastRow + 1)) {
      for (const { id } of columns.slice(bounds.firstColumn, bounds.lastColumn + 1))
        if (row.original[Number(id)]) changes.push({ row: row.index, column: Number(id), value: '' })
    }
    if (changes.length) edit?.onChange(changes)
  }

  /** Selects what was pasted. Returns the numbers of new rows if a filter could hide them. */
  function pasteText(text: string): readonly number[] {
    if (!edit || !bounds) return []
    const { firstColumn, firstRow } = bounds
    const lines = fromClipboard(text)
    const added = edit.onPaste({
      lines,
      rows: rows.slice(firstRow, Math.min(firstRow + lines.length, view.tableRows)).map(({ index }) => index),
      columns: columns.slice(firstColumn).map(({ id }) => Number(id)),
    })
    if (added.length && added[0] !== view.tableRows) return added
    const width = lines.reduce((most, line) => Math.max(most, line.length), 1)
    const last = { row: firstRow + Math.max(lines.length, 1) - 1, column: firstColumn + width - 1 }
    select({ anchor: last, focus: { row: firstRow, column: firstColumn } })
    return []
  }

  /** Returns whether the key was handled as an editing key. */
  function onEditingKey(event: KeyboardEvent): boolean {
    if (!edit) return false
    const way = undoKeyOf(event)
    if (way) {
      if (way === 'redo') edit.onRedo()
      else edit.onUndo()
      return true
    }
    if (!selection || !bounds) return false
    const focus = clampPosition(selection.focus, shown)
    const { key, shiftKey: isBack } = event
    // After a Tab, the person is filling in a row, and has left this cell empty or as it is.
    if (key === 'Tab' || (key === 'Enter' && runFrom.current !== undefined)) goOn({ key, isBack }, focus)
    else if (key === 'Enter' || key === 'F2') startEdit(focus)
    else if (key === 'Delete' || key === 'Backspace') clearBlock()
    else if (typesCharacter(event)) startEdit(focus, key)
    else {
      if (!MODIFIERS.has(key)) endRun()
      return false
    }
    return true
  }

  return {
    written,
    cancelEdit,
    clearBlock,
    commitEdit,
    /** The person has chosen another cell. */
    endRun,
    onEditingKey,
    pasteText,
    writeComposed,
    /** Moves the field along with its cell. If the row is gone, the change still applies to the rows that the person saw. */
    followCells({ columnOf, placeOf }: { columnOf: ColumnOf; placeOf: PlaceOf }) {
      if (runFrom.current !== undefined) runFrom.current = columnOf(runFrom.current)
      const { current: field } = current
      const { current: gone } = removed
      const goneNow = gone && placeOf(gone.row)
      removed.current = goneNow && { ...gone, row: goneNow.place }
      const found = field && field.row !== HEADER_ROW ? placeOf(field.row) : undefined
      const now = found && rows[found.place]
      if (!edit || !field || !now) return
      const isSame = found.isSame && gone?.row !== field.row
      const column = columnOf(field.column)
      const source = Number(columns[column]?.id ?? field.source)
      write({ ...field, row: found.place, column, ...(isSame && { rowNumber: now.index, source, edit }) })
      if (found.isRemoved) removed.current = { row: found.place, rowNumber: field.rowNumber, edit: field.edit }
    },
    setDraft: (draft: string) => {
      const { current: field } = current
      if (!field) return
      write({ ...field, draft })
      tellDraft({ ...field, draft })
    },
    startEdit,
  }
}
