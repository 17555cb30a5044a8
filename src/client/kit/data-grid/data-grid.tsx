/*
 * Draws a scrollable grid and turns keys, pointer, clipboard and menu events into a selection and
 * into edits. The selection is kept in positions as shown, after sorting and filtering, while
 * callers get the indexes of their own rows and columns; the translation goes through `view.rows`
 * and `view.columns`. At each render the selection is resolved to `bounds`, on which copying,
 * menus, the Ask button and the footer rely. Edits go through `useGridEditing` to the caller. With
 * a store, sorting, filtering, copying and asking are handed to it, because `rows` then holds only
 * the beginning of the table.
 */
import { Search, X } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent, type MouseEvent, type PointerEvent, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { commandKeyHeld } from '../../../shared/os-conventions.ts'
import { useClipboardEvents } from '../hooks/use-clipboard-events.ts'
import { decimalMarkIn } from '../tools/cell-figures.ts'
import { setForms, type KindOfCell } from '../tools/clipboard-forms.ts'
import { isTypingTarget } from '../tools/is-typing-target.ts'
import { cn } from '../tools/cn.ts'
import { displayLocale } from '../tools/display-locale.ts'
import { useFindTarget } from '../find/find-target.ts'
import { Button } from '../ui/button.tsx'
import { TesselwickGlyph } from '../ui/glyph-button.tsx'
import { BodyCell, CellEditor, ComposedText, HEADER_HEIGHT, HeaderCell, ROW_HEIGHT } from './cells.tsx'
import { formsOfCells, toClipboard } from './clipboard-text.ts'
import { MIDDLE_BUTTON } from '../tools/click-gestures.ts'
import { isCommentChord } from '../tools/comment-chord.ts'
import { CellMenu, writeToClipboard } from './cell-menu.tsx'
import { ColumnMenu, HeaderMenu } from './column-menu.tsx'
import { describeEmptyGrid, type EmptyGrid } from './describe-empty-grid.ts'
import type { PlacedBlock, RowStore } from './row-store.ts'
import { clampPosition, isSameSelection, movedSelection, offered, resolveRange, type Bounds, type Selection } from './selection.ts'
import { cellKey, NEW_ROW, type GridBlock, type GridColumn, type GridEditing, type GridRow } from './types.ts'
import { useFollowedRows, useKeptRows } from './use-followed-rows.ts'
import { HEADER_ROW, useGridEditing } from './use-grid-editing.ts'
import { isForInputMethod, useInputMethod } from './use-input-method.ts'
import { useGridTable, type GridTable } from './use-grid-table.ts'
import { useGridView, type GridView } from './use-grid-view.ts'
import { letterOf } from '../../../shared/accelerators.ts'

/** The position of a block on screen, for whatever opens beside it. */
export type GridAnchor = { getBoundingClientRect: () => DOMRect }

export type SelectedCells = {
  /**
   * Leaves the new row out, so it can be false while `block` still returns something.
   */
  isAny: boolean
  block: () => GridBlock | undefined
  focus: () => void
  /** Selects a row that the caller is inserting. It stays visible until the person leaves it, whatever the filter. */
  goTo: (row: number) => void
}

export type DataGridProps = {
  columns: readonly GridColumn[]
  rows: readonly GridRow[]
  title?: string
  note?: string
  /** Without it, the grid is read-only. */
  edit?: GridEditing
  /** Short texts on cells, by `row:column`. */
  marks?: ReadonlyMap<string, string>
  /**
   * Not called when there is a store, whose own `onAsk` takes over.
   */
  onAsk?: (block: GridBlock, anchor: GridAnchor) => void
  /** Shown before the filter, instead of the title. */
  lead?: ReactNode
  /** Renders the caller's own tools. The selected block is only computed when a tool asks for it, because it may be long. */
  tools?: (selected: SelectedCells) => ReactNode
  /** The caller's own items in the menu of the selected cells. */
  cellMenuRows?: (selected: SelectedCells) => ReactNode
  /** Shown at the end of the footer. */
  status?: ReactNode
  /** Holds the rows of a table that is too large for the window. `rows` are then only the first ones, and the grid is read-only. */
  store?: RowStore
}

/**
 * Counted from the latest keystroke, since each one restarts the wait.
 */
const FILTER_AFTER_MS = 120
/**
 * Limits how many rows a copy looks through to find out how a column writes its numbers.
 */
const MAX_SAMPLED_ROWS = 1000
const DRAGGED_EVERY_MS = 50
/**
 * The Ask button is placed by these pixels without being measured, so they have to change along
 * with its label or size.
 */
const ASK_SIZE = { width: 64, height: 32, gap: 6 }

/**
 * A table of any size, of which only the visible cells are rendered. It handles sorting, filtering and selecting, and passes every edit to
 * the caller.
 */
export function DataGrid({ cellMenuRows, columns, edit, lead, marks, note, onAsk, rows, status, store, title, tools }: DataGridProps) {
  // The filter as applied to the rows. What the field shows is held in `useFilter` and runs ahead
  // of this while someone types.
  const [words, filterBy] = useState('')
  const [kept, keep] = useKeptRows()
  const table = useGridTable(columns, rows, { kept, words })
  const rowCount = store?.rowCount ?? rows.length
  const view = useGridView(table, {
    hasNewRow: edit !== undefined && columns.length > 0,
    outsideChanges: edit?.outsideChanges,
    rowCount,
    store,
    values: rows,
    words,
  })
  useStore(store, view, table, words)
  const { scroller } = view
  const [selection, select] = useState<Selection>()
  const [menu, setMenu] = useState<{ anchor: HTMLElement; column: number }>()
  const [cellMenu, setCellMenu] = useState<GridAnchor>()
  // `view.rows` counts the new row at the end, `view.tableRows` doesn't.
  const shown = { rowCount: view.rows.length, columnCount: view.columns.length }
  // The new row is only selected by itself.
  const ofTable = resolveRange({ ...shown, rowCount: view.tableRows, selection })
  // The range within the table's own rows is preferred. The new row only counts if that gives
  // nothing.
  const bounds = ofTable ?? resolveRange({ ...shown, selection })
  const names = columns.map(({ name }) => name)
  const editing = useGridEditing({ bounds, edit, names, select, selection, view })
  const followed = {
    columns: view.columns.map(({ id }) => names[Number(id)] ?? ''),
    // Asked at the time of need, because focus can move without a render.
    hasKeyboard: () => scroller?.contains(document.activeElement) ?? false,
    kept,
    names,
    outsideChanges: edit?.outsideChanges,
    rows,
    selection,
    shown: view.rows,
    sorting: table.state.sorting,
    // A store only shows the rows later.
    words: store ? '' : words,
  }
  const goTo = useFollowedRows(
    {
      ...followed,
      onMoved(moved, places, isOwn) {
        // The open editor has to follow its cell even when the selection stays as it is, so this
        // comes before the early return. Scrolling is kept for the person's own changes; someone
        // else's must not move the view away.
        editing.followCells(places)
        if (moved && selection && isSameSelection(moved, selection)) return
        select(moved)
        if (moved && isOwn) view.scrollTo(moved.focus)
      },
    },
    keep,
  )
  const drag = useDragSelection(view, select)
  const filter = useFilter(filterBy)

  // Translates positions into the caller's indexes, in the order shown. If sorting puts source
  // rows 7 and 2 on top, bounds from 0 to 1 give rows [7, 2].
  const selectedBlock = (): GridBlock | undefined =>
    bounds && {
      rows: view.rows.slice(bounds.firstRow, bounds.lastRow + 1).map(({ index }) => index),
      columns: view.columns.slice(bounds.firstColumn, bounds.lastColumn + 1).map(({ id }) => Number(id)),
    }
  const selectedCells: SelectedCells = {
    isAny: ofTable !== undefined,
    block: selectedBlock,
    focus: () => scroller?.focus({ preventScroll: true }),
    goTo(row) {
      goTo([row])
      scroller?.focus({ preventScroll: true })
    },
  }
  // Null and missing cells become empty strings, so each line has as many cells as the block has
  // columns.
  const readSelection = (withHeaders = false): string[][] => {
    const block = selectedBlock()
    if (!block) return []
    const values = block.rows.map((row) => block.columns.map((column) => rows[row]?.[column] ?? ''))
    return withHeaders ? [block.columns.map((column) => names[column] ?? ''), ...values] : values
  }
  /** A column tells how its numbers are written. */
  const kindOfSelected = (): KindOfCell => {
    // Samples the first rows of the table instead of the selected cells, so that a short selection
    // is still read the way its column is written. The marks are worked out once, and the returned
    // function looks them up by the column's place in the block, not by its source index.
    const sample = rows.slice(0, MAX_SAMPLED_ROWS)
    const marks = selectedBlock()?.columns.map((column) => decimalMarkIn(sample.map((row) => row[column])))
    return (_, column) => marks?.[column]
  }
  // For a store, rows stay positions, because most of them may not be loaded here and have no
  // index to give. Columns are still source indexes.
  const placedBlock = (): PlacedBlock | undefined =>
    bounds && {
      first: bounds.firstRow,
      last: bounds.lastRow,
      columns: view.columns.slice(bounds.firstColumn, bounds.lastColumn + 1).map(({ id }) => Number(id)),
    }
  const copy = (withHeaders = false) => {
    // With a store, the text has to come from there, as the selection can reach past the rows held
    // here.
    const block = store && placedBlock()
    return block
      ? writeToClipboard(store.copy(block, withHeaders))
      : writeToClipboard(toClipboard(readSelection(withHeaders)), kindOfSelected())
  }

  // Requires a range in the table's own rows, so the new row alone can't be asked about.
  const canAsk = ofTable && (store ? store.onAsk : onAsk)
  const askAboutBlock =
    canAsk &&
    (() => {
      // Measures anew at each call, so whatever is anchored here can follow the cells as they
      // scroll.
      const anchor = { getBoundingClientRect: () => drawnBox(view) }
      // Exactly one of the two is looked up: the store takes positions, the caller takes indexes.
      const [block, placed] = store ? [undefined, placedBlock()] : [selectedBlock()]
      if (block) onAsk?.(block, anchor)
      if (placed) store?.onAsk?.(placed, anchor)
    })

  function onKeyDown(event: KeyboardEvent<HTMLDivElement>) {
    // Keys from the cell editor bubble up to here as well. Only those pressed while the grid
    // itself has the focus are meant for it.
    if (event.target !== event.currentTarget || !shown.rowCount || !shown.columnCount || isForInputMethod(event)) return
    if (isCommentChord(event) && askAboutBlock) {
      event.preventDefault()
      return askAboutBlock()
    }
    const isCommand = commandKeyHeld(event)
    // Without any table rows this is 0 instead of -1, which is still a valid position when the new
    // row is there.
    const lastRow = Math.max(view.tableRows - 1, 0)
    if (event.key === 'ArrowDown' && event.altKey && selection) {
      const { column } = clampPosition(selection.focus, shown)
      // `aria-colindex` counts from 1. Only rendered headers can be found; if the column is
      // scrolled out of view, no menu opens, but the key is still used up.
      const anchor = event.currentTarget.querySelector<HTMLElement>(`[role=columnheader][aria-colindex="${column + 1}"]`)
      if (anchor) setMenu({ anchor, column })
      return event.preventDefault()
    }
    if ((event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) && bounds) {
      // Measured once, unlike the anchor for asking, so the menu stays where it opened.
      const box = drawnBox(view)
      setCellMenu({ getBoundingClientRect: () => box })
      return event.preventDefault()
    }
    // Editing gets its keys before select-all and movement, so a key that it claims never moves
    // the selection.
    if (editing.onEditingKey(event)) return event.preventDefault()
    if (isCommand && letterOf(event) === 'a') {
      event.preventDefault()
      event.stopPropagation()
      // Covers the table's rows without the new one. The view doesn't scroll to the far corner, so
      // the person keeps their place.
      return select({ anchor: { row: 0, column: 0 }, focus: { row: lastRow, column: shown.columnCount - 1 } })
    }
    const moving = { key: event.key, shiftKey: event.shiftKey, isCommand }
    // Combinations with Alt yield no movement and are left to the browser.
    const next = event.altKey ? undefined : movedSelection(moving, selection, { ...shown, lastRow })
    if (!next) return undefined
    event.preventDefault()
    select(next)
    return view.scrollTo(next.focus)
  }
  /**
   * Escape takes away one thing at a time: the selected cells but one, in which the person can go on, then the filter. Only then is it for
   * whatever the table is in.
   */
  function onEscape(event: KeyboardEvent<HTMLDivElement>) {
    // Menus are elsewhere on the page.
    const isHere = event.target instanceof Element && event.currentTarget.contains(event.target)
    // With a filter and several cells selected, the first Escape shrinks the selection to its
    // focus, the second clears the filter, and the third passes through unprevented. An Escape
    // already handled further inside is ignored.
    if (event.key !== 'Escape' || event.shiftKey || event.defaultPrevented || !isHere || isForInputMethod(event)) return
    if (selection && !selection.isOffered) select(offered(selection.focus))
    else if (filter.words) filter.clear()
    else return
    event.preventDefault()
  }
  function onContextMenu(event: MouseEvent<HTMLDivElement>) {
    // The open editor keeps the browser's own menu for text.
    if (!(event.target instanceof Element) || event.target.closest('textarea')) return
    const header = event.target.closest<HTMLElement>('[role=columnheader]')
    // A rectangle without size, so the menu opens right at the pointer.
    const point = new DOMRect(event.clientX, event.clientY)
    if (header) setMenu({ anchor: header, column: Number(header.ariaColIndex) - 1 })
    else if (bounds && cellAt(view, event).isCell) setCellMenu({ getBoundingClientRect: () => point })
    else return
    event.preventDefault()
  }
  useClipboardEvents(scroller, (event) => {
    const { clipboardData, type } = event
    // Without selected cells, or when pasting into a read-only grid, the event keeps its default
    // behaviour.
    if (!bounds || !clipboardData || (type === 'paste' && !edit)) return
    event.preventDefault()
    if (type === 'paste') return goTo(editing.pasteText(clipboardData.getData('text/plain')))
    // The store's text goes through the clipboard API instead of the event. A failure is
    // swallowed, and a cut only copies.
    if (store) return void copy().catch(() => {})
    // The event's clipboard data can only be written while the event is being handled, so the text
    // is put together synchronously.
    setForms(clipboardData, formsOfCells(toClipboard(readSelection()), kindOfSelected()))
    // The cells are emptied only after they have been read for the clipboard. In the other order,
    // a cut would copy blanks.
    if (type === 'cut' && edit) editing.clearBlock()
  })

  // A ref, because nothing on screen depends on it.
  const sortedBefore = useRef(table.state.sorting)
  const sortBy = (column: { toggleSorting: () => void }) => {
    // Has to be saved before `toggleSorting`, or `renameInstead` would have nothing to go back to.
    sortedBefore.current = table.state.sorting
    const { activeElement: holder } = document
    // Whoever is writing elsewhere, such as in the filter, goes on there.
    if (!isTypingTarget(holder) || scroller?.contains(holder)) scroller?.focus({ preventScroll: true })
    // No cell is meant, as after a click beside the cells.
    select(undefined)
    column.toggleSorting()
  }
  /** The first click of a double click has sorted the table. */
  const renameInstead = (column: number) => {
    // If the table was unsorted before the click, it is unsorted again when the name opens for
    // editing.
    table.setSorting(sortedBefore.current)
    editing.startEdit({ row: HEADER_ROW, column })
  }

  const empty = describeEmptyGrid({
    rowCount,
    visibleColumnCount: shown.columnCount,
    visibleRowCount: view.tableRows,
    // An empty record hides no column.
    showAllColumns: () => table.setColumnVisibility({}),
    clearFilter: filter.clear,
  })
  const { written } = editing
  // Input methods get a cell only in an editable grid with something selected and no editor open.
  // Once the editor is there, composed text belongs to its own text field.
  const composed = useInputMethod({
    scroller,
    cell: edit && selection && shown.rowCount && !written ? clampPosition(selection.focus, shown) : undefined,
    boxOfCell: () => drawnBox(view),
    onText: editing.writeComposed,
  })
  const writtenBox = written && { ...view.boxOf(written.column), height: written.row === HEADER_ROW ? HEADER_HEIGHT : ROW_HEIGHT }
  // The same editor is used for cells and names, but it is placed in two spots below: in the
  // sticky head for a name, where its top is 0, and among the rows for a cell, where the header's
  // height is added. A name being edited thus stays visible while the rows scroll.
  const field = written && writtenBox && (
    <CellEditor
      box={{ ...writtenBox, top: written.row === HEADER_ROW ? 0 : HEADER_HEIGHT + written.row * ROW_HEIGHT }}
      draft={written.draft}
      isName={written.row === HEADER_ROW}
      isTyped={written.isTyped}
      label={names[written.source] || 'Cell'}
      onCancel={editing.cancelEdit}
      onCommit={editing.commitEdit}
      onDraft={editing.setDraft}
    />
  )
  const flashed = edit?.flashed
  // Passes on the set itself instead of `true`. When a new set contains the same cell again, the
  // cell gets a changed prop and can tell the two apart.
  const litBy = (key: string) => (flashed?.has(key) ? flashed : undefined)
  // Shared by the header and each row, so both draw the same columns. `index` is the place on
  // screen, `source` the caller's column; mixing them up goes unnoticed until a column is hidden.
  // Items whose column no longer exists are dropped.
  const shownColumns = view.columnView.getVirtualItems().flatMap(({ index }) => {
    const column = view.columns[index]
    return column ? [{ box: view.boxOf(index), column, index, source: Number(column.id) }] : []
  })

  return (
    <div className="absolute inset-0 flex flex-col bg-background text-sm" data-slot="data-grid" onKeyDown={onEscape}>
      <div className="@container flex h-10 min-w-0 flex-none items-center gap-1 border-b border-border px-2">
        {lead ?? (title && <span className="truncate px-1.5 font-medium">{title}</span>)}
        <FilterField {...filter} leave={() => scroller?.focus({ preventScroll: true })} />
        <span className="min-w-2 flex-1" />
        <ColumnMenu columns={columns} table={table} />
        {tools?.(selectedCells)}
      </div>
      <div className="relative min-h-0 flex-1">
        <div
          aria-activedescendant={selection && cellId(clampPosition(selection.focus, shown))}
          aria-colcount={columns.length}
          aria-label={title ?? 'Table'}
          aria-multiselectable
          aria-readonly={!edit}
          aria-rowcount={rowCount + 1 + view.rows.length - view.tableRows}
          className="absolute inset-0 overflow-auto overscroll-contain caret-transparent outline-none select-none"
          onContextMenu={onContextMenu}
          onDoubleClick={(event) => isOnCells(event.target) && editing.startEdit(view.positionAt(event))}
          onFocus={(event) => event.target === event.currentTarget && select((before) => before ?? offered({ row: 0, column: 0 }))}
          onKeyDown={onKeyDown}
          onMouseDown={(event) => {
            // The header and the cell editor handle their own presses.
            if (!isOnCells(event.target)) return
            // The browser lets anything be selected that an input method writes into, and would select all rows on the way.
            event.preventDefault()
            // Preventing the default also stops the browser from focusing the grid, so it is done
            // by hand.
            event.currentTarget.focus({ preventScroll: true })
            // Beside the cells, nothing is meant, and what is typed next mustn't replace the last one.
            if (event.button !== MIDDLE_BUTTON && !isOnScrollbar(event) && !cellAt(view, event).isCell) select(undefined)
          }}
          onPointerDown={(event) => {
            editing.endRun()
            if (isOnCells(event.target)) drag(event, selection, bounds)
          }}
          ref={view.setScroller}
          role="grid"
          tabIndex={0}
        >
          <div className="relative min-w-full" style={{ height: view.height, width: view.width }}>
            <div
              className="sticky top-0 z-2 border-b border-input bg-background"
              data-slot="grid-head"
              role="row"
              style={{ height: HEADER_HEIGHT }}
            >
              <div className="sticky left-0 z-2 h-full border-r border-border bg-background" style={{ width: view.gutter }} />
              {shownColumns.map(({ box, column, index, source }) => (
                <HeaderCell
                  box={box}
                  column={columns[source] ?? { name: '' }}
                  index={index}
                  isMenuOpen={menu?.column === index}
                  key={column.id}
                  lit={litBy(cellKey('h', source))}
                  onMenu={(anchor) => setMenu({ anchor, column: index })}
                  onResetSize={() => column.resetSize()}
                  onResize={(width) => table.setColumnSizing((sizes) => ({ ...sizes, [column.id]: Math.max(width, MIN_DRAGGED_WIDTH) }))}
                  onSort={() => sortBy(column)}
                  {...(edit && { onRename: () => renameInstead(index) })}
                  sorted={column.getIsSorted()}
                />
              ))}
              {written?.row === HEADER_ROW && field}
            </div>
            {view.rowView.getVirtualItems().map(({ index, start }) => {
              const row = view.rows[index]
              // The list of drawn items can name a position that has no row.
              if (!row) return null
              const isInBlock = bounds && index >= bounds.firstRow && index <= bounds.lastRow
              // The header counts as row 1 in `aria-rowindex`, so the first row below it is 2.
              return (
                <div
                  aria-rowindex={index + 2}
                  className={cn('absolute inset-x-0 top-0', index % 2 ? ODD_ROW : 'bg-background')}
                  key={row.id}
                  role="row"
                  style={{ height: ROW_HEIGHT, transform: `translateY(${start}px)` }}
                >
                  <div
                    aria-label={row.original === NEW_ROW ? 'New row' : undefined}
                    className="sticky left-0 z-1 h-full bg-inherit pr-2 text-right text-xs leading-[30px] text-muted-foreground tabular-nums"
                    role="rowheader"
                    style={{ width: view.gutter }}
                  >
                    {row.original !== NEW_ROW && row.index + 1}
                  </div>
                  {shownColumns.map(({ box, column, index: place, source }) => {
                    // Marks and flashes use source indexes and therefore stay with their cell when
                    // the table is sorted. The cell's id and the selection use positions: source
                    // row 4 shown on top has a key for row 4, but an id for row 0.
                    const key = cellKey(row.index, source)
                    const { anchor } = selection ?? {}
                    return (
                      <BodyCell
                        box={box}
                        id={cellId({ row: index, column: place })}
                        isAnchor={anchor?.row === index && anchor.column === place}
                        isRight={columns[source]?.align === 'right'}
                        isSelected={Boolean(isInBlock && place >= bounds.firstColumn && place <= bounds.lastColumn)}
                        key={column.id}
                        lit={litBy(key)}
                        mark={marks?.get(key)}
                        value={row.original[source] === undefined ? '' : row.original[source]}
                      />
                    )
                  })}
                </div>
              )
            })}
            {bounds && <div className="pointer-events-none absolute border-[1.5px] border-brand" style={view.blockBox(bounds)} />}
            {written && written.row !== HEADER_ROW && field}
            {composed && (
              <ComposedText
                box={{ ...view.boxOf(composed.cell.column), top: HEADER_HEIGHT + composed.cell.row * ROW_HEIGHT, height: ROW_HEIGHT }}
                text={composed.text}
              />
            )}
          </div>
        </div>
        {empty && <EmptyNote {...empty} />}
        {bounds && canAsk && !written && !isOneCell(bounds) && (
          <AskAboutBlock bounds={bounds} onAsk={() => askAboutBlock?.()} view={view} />
        )}
      </div>
      <div className="flex h-7 flex-none items-center gap-3 border-t border-border px-3 text-xs text-muted-foreground tabular-nums">
        <span className="truncate">{countOf(view, rowCount, store?.shownCount)}</span>
        {note && <span className="truncate">{note}</span>}
        <span className="flex-1" />
        {bounds && <span className="truncate">{pickedOf(view, bounds, names)}</span>}
        {status}
      </div>
      <CellMenu
        anchor={cellMenu}
        copy={copy}
        home={scroller}
        onAsk={askAboutBlock}
        onClose={() => setCellMenu(undefined)}
        {...(edit && { edit: { clearBlock: editing.clearBlock, pasteText: (text: string) => goTo(editing.pasteText(text)) } })}
      >
        {cellMenuRows?.(selectedCells)}
      </CellMenu>
      <HeaderMenu
        anchor={menu?.anchor}
        column={menu && view.columns[menu.column]}
        home={scroller}
        onClose={() => setMenu(undefined)}
        {...(edit && menu && { onRename: () => editing.startEdit({ row: HEADER_ROW, column: menu.column }) })}
      />
    </div>
  )
}

/** Tells the store which rows the person wants to see, and in what order. */
function useStore(store: RowStore | undefined, view: GridView, table: GridTable, words: string) {
  // Taken out of the store so that the effects depend on the functions and not on the store
  // object. They are called on their own and can't rely on `this`.
  const [arrange, look] = [store?.arrange, store?.look]
  // Only the first sorted column is passed on.
  const [sorted] = table.state.sorting
  useEffect(() => {
    arrange?.({ sort: sorted && { column: Number(sorted.id), isDescending: sorted.desc }, words })
  }, [arrange, sorted, words])
  const drawn = view.rowView.getVirtualItems()
  // With nothing drawn, both are 0.
  const [first, last] = [drawn[0]?.index ?? 0, drawn.at(-1)?.index ?? 0]
  // React takes what `look` returns as the effect's cleanup, so it has to return nothing or a
  // function.
  useEffect(() => look?.(first, last), [first, last, look])
}

/**
 * Dragging a column to 10 pixels leaves it at 32, so that its edge can still be grabbed.
 */
const MIN_DRAGGED_WIDTH = 32
/** The button isn't shown for a single cell, because it would cover the cell above wherever the person goes. */
const isOneCell = ({ firstColumn, firstRow, lastColumn, lastRow }: Bounds) => firstRow === lastRow && firstColumn === lastColumn
/** Opaque, because neighbouring rows overlap at their edges. */
const ODD_ROW = 'bg-[color-mix(in_oklab,var(--muted)_55%,var(--background))]'
/**
 * Must be built from positions in both places that use it: the cells' ids and the grid's
 * `aria-activedescendant`.
 */
const cellId = ({ column, row }: { row: number; column: number }) => `cell-${row}-${column}`
/**
 * A press on a scrollbar hits the scroller itself, beyond its client area. With a client width of
 * 785 in a box of 800, an offset of 790 is on the bar.
 */
const isOnScrollbar = ({ currentTarget, nativeEvent, target }: MouseEvent<HTMLElement>) =>
  target === currentTarget && (nativeEvent.offsetX >= currentTarget.clientWidth || nativeEvent.offsetY >= currentTarget.clientHeight)
const isOnCells = (target: EventTarget) => target instanceof Element && !target.closest('[data-slot=grid-head], textarea')

/** Selects with the pointer, and keeps scrolling while the pointer is held past an edge. */
function useDragSelection(view: GridView, select: (next: (before: Selection | undefined) => Selection | undefined) => void) {
  // A drag outlasts many renders, while its listeners are created once. Through this ref they see
  // the current scroll position and rows instead of those at the first press.
  const latest = useRef(view)
  useLayoutEffect(() => {
    latest.current = view
  })
  return (event: PointerEvent<HTMLElement>, selection: Selection | undefined, bounds: Bounds | undefined) => {
    const { button, currentTarget: scroller, pointerId, pointerType, shiftKey } = event
    const { columns, isCell, position, isInGutter } = cellAt(latest.current, event)
    if (!isCell || button === 1) return
    const { column, row } = position
    const isInBlock =
      bounds && row >= bounds.firstRow && row <= bounds.lastRow && column >= bounds.firstColumn && column <= bounds.lastColumn
    // A right click inside the block keeps it, so that the menu applies to all of it. Outside, the
    // cell below the pointer is selected first.
    if (button === 2 && isInBlock) return
    // Pressing a row's number selects the whole row.
    const focus = isInGutter ? { row, column: columns - 1 } : position
    const start = isInGutter ? { row, column: 0 } : position
    // With Shift, the old anchor stays: from an anchor in row 2, pressing row 5 selects rows 2 to
    // 5.
    select(() => ({ anchor: shiftKey && selection ? selection.anchor : start, focus }))
    // Other buttons and touch only select; they never start a drag.
    if (button !== 0 || pointerType === 'touch') return

    // Without the capture, moves outside the grid wouldn't arrive, and neither would the event
    // that ends the drag.
    scroller.setPointerCapture(pointerId)
    const dragged = new AbortController()
    const { signal } = dragged
    // Unset until the pointer first moves, so a mere press doesn't scroll.
    let at: { clientX: number; clientY: number } | undefined
    const extend = () => {
      if (!at) return
      const to = cellAt(latest.current, at)
      const next = isInGutter ? { row: to.position.row, column: to.columns - 1 } : to.position
      // Returns the same object while the pointer stays within one cell, which spares a render for
      // every move. If the selection was cleared in the meantime, it stays cleared.
      select((before) =>
        before && (before.focus.row !== next.row || before.focus.column !== next.column) ? { ...before, focus: next } : before,
      )
      if (!to.isInView) latest.current.scrollTo(next)
    }
    // A pointer held still sends no moves. The timer repeats the last one as long as it lies
    // outside the view, and each step scrolls further.
    const ticks = setInterval(() => at && !latest.current.positionAt(at).isInView && extend(), DRAGGED_EVERY_MS)
    scroller.addEventListener(
      'pointermove',
      (move: globalThis.PointerEvent) => {
        if (move.buttons !== 1) return
        at = move
        extend()
      },
      { signal },
    )
    const end = () => {
      clearInterval(ticks)
      dragged.abort()
    }
    // The capture is lost both on release and on cancellation, so this one event covers both.
    // Aborting removes the two listeners together.
    scroller.addEventListener('lostpointercapture', end, { signal })
  }
}

function cellAt(view: GridView, point: { clientX: number; clientY: number }) {
  const at = view.positionAt(point)
  const shown = { rowCount: view.rows.length, columnCount: view.columns.length }
  const position = clampPosition(at, shown)
  // Clamping changes a position that lies beside the cells, and that gives it away: in a table of
  // 3 rows, a pointer at row 5 is clamped to 2 and is not on a cell. In the gutter the column
  // isn't compared, because a row number stands for its whole row. The clamped position is
  // returned in any case, since a drag needs the nearest cell.
  const isCell = at.isInView && at.row === position.row && (at.isInGutter || at.column === position.column)
  return { columns: shown.columnCount, isCell, isInGutter: at.isInGutter, isInView: at.isInView, position }
}

function useFilter(apply: (words: string) => void) {
  const [words, setWords] = useState('')
  const waiting = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Keeps a waiting filter from being applied after the grid is gone.
  useEffect(() => () => clearTimeout(waiting.current), [])
  const applyNow = (next: string) => {
    // Otherwise, clearing the field within the delay would be undone when the older words arrive.
    clearTimeout(waiting.current)
    apply(next)
  }
  return {
    words,
    clear: () => {
      setWords('')
      applyNow('')
    },
    /** Whoever goes on to the rows must find them filtered. */
    onLeave: () => applyNow(words),
    onWords: (next: string) => {
      setWords(next)
      clearTimeout(waiting.current)
      waiting.current = setTimeout(() => apply(next), FILTER_AFTER_MS)
    },
  }
}

/** Filters the rows. The window's find command leads here too. */
function FilterField({ clear, leave, onLeave, onWords, words }: ReturnType<typeof useFilter> & { leave: () => void }) {
  const anchor = useRef<HTMLLabelElement>(null)
  const field = useRef<HTMLInputElement>(null)
  useFindTarget({ anchor, openFind: () => field.current?.select() })
  return (
    <label
      className="flex h-7 w-55 min-w-20 items-center gap-1.5 rounded-sm bg-field px-2 inset-ring inset-ring-input has-[input:focus-visible]:outline-3 has-[input:focus-visible]:outline-ring/50"
      ref={anchor}
    >
      <Search absoluteStrokeWidth className="shrink-0 text-muted-foreground" size={14} strokeWidth={1.5} />
      <input
        aria-label="Filter rows"
        className="w-0 min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted-foreground"
        onBlur={onLeave}
        onChange={({ target }) => onWords(target.value)}
        onKeyDown={(event) => {
          // While text is being composed, Enter and Escape belong to the input method.
          if (event.nativeEvent.isComposing || !['ArrowDown', 'Enter', 'Escape'].includes(event.key)) return
          event.preventDefault()
          // Keeps the grid's own Escape handling from acting on the same key press.
          event.stopPropagation()
          // The first Escape empties the field and stays in it; the next one goes to the rows.
          if (event.key === 'Escape' && words) return clear()
          // Otherwise, the first cell would be one that the filter hides.
          flushSync(onLeave)
          // Focusing the grid offers its first cell if none is selected, so the filtered rows have
          // to be rendered by now.
          leave()
        }}
        placeholder="Filter rows"
        ref={field}
        spellCheck={false}
        value={words}
      />
      {words && (
        <button aria-label="Clear filter" className="text-muted-foreground hover:text-foreground" onClick={clear} type="button">
          <X size={14} strokeWidth={1.5} />
        </button>
      )}
    </label>
  )
}

/**
 * The outer layer lets clicks through to the grid below; only the message and its button take
 * them.
 */
const EmptyNote = ({ action, message }: EmptyGrid) => (
  <div className="pointer-events-none absolute inset-x-0 top-8 bottom-0 grid place-items-center">
    <div className="pointer-events-auto flex flex-col items-center gap-3 text-soft-foreground">
      {message}
      {action && (
        <Button onClick={action.run} size="sm" variant="outline">
          {action.label}
        </Button>
      )}
    </div>
  </div>
)

/** A button at the block's upper corner, or as close to it as is in view. */
function AskAboutBlock({ bounds, onAsk, view }: { bounds: Bounds; onAsk: () => void; view: GridView }) {
  const { scroller } = view
  if (!scroller) return null
  // The block's box is in the coordinates of the scrolled content, while the button lies outside
  // the scroller. The offsets are therefore subtracted below, and the button follows scrolling
  // only when the grid renders again.
  const block = view.blockBox(bounds)
  const { gap, height, width } = ASK_SIZE
  // If there is too little room, `least` wins, and the button stays clear of the header and the
  // gutter.
  const within = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))
  // For a block at 400, scrolled by 100, this gives 400 - 100 - 32 - 6 = 262.
  const above = block.top - scroller.scrollTop - height - gap
  // Above the first row there is only the header, so the button goes below the block.
  const top = above < HEADER_HEIGHT && bounds.firstRow === 0 ? block.top + block.height - scroller.scrollTop + gap : above
  // Lines up the right edges of button and block.
  const left = block.left + block.width - scroller.scrollLeft - width
  return (
    <Button
      className="absolute z-3 bg-popover shadow-md-soft inset-ring inset-ring-border"
      onClick={onAsk}
      size="sm"
      style={{
        left: within(left, view.gutter + gap, scroller.clientWidth - width - gap),
        top: within(top, HEADER_HEIGHT + gap, scroller.clientHeight - height - gap),
      }}
      variant="ghost"
    >
      <TesselwickGlyph size={14} />
      Ask
    </Button>
  )
}

/** The bounds of the selected cells that are rendered. If none are, an empty box in the grid's corner. */
function drawnBox({ scroller }: GridView): DOMRect {
  if (!scroller) return new DOMRect()
  const frame = scroller.getBoundingClientRect()
  // Cells outside the view aren't in the document, so for a long block this is the box of its
  // drawn part.
  const boxes = Array.from(scroller.querySelectorAll('[aria-selected=true]'), (cell) => cell.getBoundingClientRect())
  if (!boxes.length) return new DOMRect(frame.left, frame.top)
  const left = Math.min(...boxes.map((box) => box.left))
  // Cells scrolled beneath the sticky header don't count. Measured boxes include the page's zoom
  // and HEADER_HEIGHT doesn't, so it is scaled: at a zoom of 1.5, the header takes up 1.5 times
  // its height.
  const top = Math.max(Math.min(...boxes.map((box) => box.top)), frame.top + HEADER_HEIGHT * scroller.currentCSSZoom)
  const right = Math.max(...boxes.map((box) => box.right))
  // Never above `top`, so the height can't become negative when all selected cells are beneath the
  // header.
  const bottom = Math.max(...boxes.map((box) => box.bottom), top)
  return new DOMRect(left, top, right - left, bottom - top)
}

const numbers = new Intl.NumberFormat(displayLocale)
const counted = (count: number, one: string) => `${numbers.format(count)} ${one}${count === 1 ? '' : 's'}`

/**
 * Without a count from the store, the table's own rows are counted. 12 matches among 340 rows read
 * "12 of 340 rows", and without a filter it is just "340 rows".
 */
function countOf({ isCut, tableRows }: GridView, all: number, shown = tableRows): string {
  if (isCut) return `first ${numbers.format(tableRows)} rows; the filter finds the others`
  return shown === all ? counted(all, 'row') : `${numbers.format(shown)} of ${counted(all, 'row')}`
}

const MAX_NAMED_COLUMNS = 3

function pickedOf({ columns }: GridView, { firstColumn, firstRow, lastColumn, lastRow }: Bounds, names: readonly string[]): string {
  // A column with an empty name is called by its place in the caller's list, counted from 1: id 2
  // becomes "column 3".
  const picked = columns.slice(firstColumn, lastColumn + 1).map(({ id }) => names[Number(id)] || `column ${Number(id) + 1}`)
  // Three columns are still named, as in "2 rows · Name, Age, Voice"; a fourth turns the names
  // into "4 columns".
  const words = picked.length > MAX_NAMED_COLUMNS ? counted(picked.length, 'column') : picked.join(', ')
  return `${counted(lastRow - firstRow + 1, 'row')} · ${words}`
}
