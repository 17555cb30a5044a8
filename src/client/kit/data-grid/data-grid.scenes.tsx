/*
 * Four scenes that mount the data grid with different kinds of table: a small editable one, a wide
 * read-only one, a list that grows when pasted into, and one whose rows can vanish from outside.
 * The editable scenes keep their rows in React state, and the grid reports edits as changes
 * addressed by row and column, which each scene writes back into new arrays. Text in the title or
 * in an output element makes the results readable from outside.
 */
import { useEffect, useState } from 'react'
import { ZoomRoot } from '../../common/base/zoom-root.tsx'
import { inferAlignment } from './cell-values.ts'
import { DataGrid } from './data-grid.tsx'
import type { GridChange, GridColumn, GridEditing, GridRow } from './types.ts'

const PEOPLE: GridRow[] = [
  ['Bram', '9', 'Bass', null],
  ['Amina', '100', '', 'x'],
  ['Daria', '10', 'Alto', 'y'],
]
/**
 * Alignment is inferred from the current rows at every call, so an edit can change how a column is
 * aligned. Each name's position is also its column's index in the rows.
 */
const columnsOf = (names: string[], rows: GridRow[]): GridColumn[] =>
  names.map((name, index) => ({ name, align: inferAlignment({ index, rows }) }))

/** Writes each event into the page's title. */
export function People() {
  const [rows, setRows] = useState(PEOPLE)
  const [names, setNames] = useState(['Name', 'Age', 'Voice', 'Note'])
  const [asked, setAsked] = useState('')
  const change = (changes: GridChange[]) => {
    document.title = JSON.stringify(changes.map(({ column, row, value }) => [row, column, value]))
    // Builds new arrays instead of writing into PEOPLE, which is shared by every mount. The `??`
    // lets an empty string through, so a cleared cell really becomes empty; `||` would bring the
    // old text back.
    setRows(
      rows.map((values, row) =>
        values.map((value, column) => changes.find((one) => one.row === row && one.column === column)?.value ?? value),
      ),
    )
  }
  return (
    <div className="relative h-150" data-find-surface="">
      <DataGrid
        columns={columnsOf(names, rows)}
        edit={{
          flashed: new Set(),
          onChange: change,
          onPaste(paste) {
            // Lines that don't fit below the last row are dropped here, and the empty result
            // reports no added rows.
            change(changesOf(paste))
            return []
          },
          onRedo: () => (document.title = 'redo'),
          onRenameColumn: (column, name) => setNames(names.with(column, name)),
          onUndo: () => (document.title = 'undo'),
        }}
        marks={new Map([['1:3', '1']])}
        onAsk={(block) => setAsked(JSON.stringify(block))}
        rows={rows}
        status={<output>{asked}</output>}
      />
    </div>
  )
}

/**
 * The multiplication scatters the first column, so that sorting has work to do: row 12 starts with
 * 95028.0 and row 13 with 2944.0, because 102947 wraps around at 100003.
 */
const WIDE: GridRow[] = Array.from({ length: 100_000 }, (_, row) =>
  Array.from({ length: 40 }, (_cell, column) => `${(row * 7919) % 100_003}.${column}`),
)
const WIDE_COLUMNS = columnsOf(
  Array.from({ length: 40 }, (_, column) => `Column ${column}`),
  WIDE,
)

export const Large = () => (
  <ZoomRoot>
    <div className="relative h-150">
      <DataGrid columns={WIDE_COLUMNS} rows={WIDE} title="Large" />
    </div>
  </ZoomRoot>
)

/** What fits into the table. */
const changesOf = ({ columns, lines, rows }: Parameters<GridEditing['onPaste']>[0]): GridChange[] => {
  // Cells past the last target column are cut off. A line with two cells pasted onto columns 1, 2
  // and 3 changes only 1 and 2.
  const valuesOf = (row: number, line: readonly string[] = []) =>
    columns.slice(0, line.length).map((column, at) => ({ row, column, value: line[at] ?? '' }))
  // A target row without a line gets the default empty line and thus no changes.
  return rows.flatMap((row, at) => valuesOf(row, lines[at]))
}

/** The lines that need new rows. */
const rowsOf = ({ columns, lines, rows }: Parameters<GridEditing['onPaste']>[0], width: number): GridRow[] =>
  lines.slice(rows.length).map((line) => Array.from({ length: width }, (_, column) => line[columns.indexOf(column)] ?? ''))

/** A list of tasks that can be extended at the end. */
export function Tasks() {
  const [rows, setRows] = useState<GridRow[]>(() => ['a', 'b', 'c', 'd', 'e'].map((name, index) => [name, index === 1 ? 'held' : 'open']))
  const change = (changes: GridChange[]) =>
    setRows(
      rows.map((values, row) =>
        values.map((value, column) => changes.find((one) => one.row === row && one.column === column)?.value ?? value),
      ),
    )
  return (
    <div className="relative h-150">
      <DataGrid
        columns={columnsOf(['Task', 'State'], rows)}
        edit={{
          flashed: new Set(),
          onChange: change,
          onPaste(paste) {
            const added = rowsOf(paste, 2)
            change(changesOf(paste))
            // Must come after `change`, which sets an array computed from this render's rows and
            // would overwrite the added ones. The updater form appends to that result.
            setRows((now) => [...now, ...added])
            // The new rows' indexes: with five rows and two added, 5 and 6.
            return added.map((_, index) => rows.length + index)
          },
          onRedo: () => {},
          onRenameColumn: () => {},
          onUndo: () => {},
        }}
        rows={rows}
        status={<output>{rows.map((values) => values.join(' ')).join(', ')}</output>}
        tools={({ goTo }) => (
          <button
            onClick={() => {
              setRows([['', ''], ...rows])
              goTo(0)
            }}
            type="button"
          >
            Add
          </button>
        )}
      />
    </div>
  )
}

declare global {
  interface Window {
    /** Removes a row, like an agent. */
    removeRow: (name: string) => void
  }
}

/** A table in which others write, too. It says which texts were meant for rows that are gone. */
export function Shared() {
  const [{ lost, rows }, setTable] = useState({ lost: '', rows: ['a', 'b', 'c', 'd'].map((name): GridRow => [name, '']) })
  const [outsideChanges, setOutsideChanges] = useState(0)
  useEffect(() => {
    // The state setters are stable and the updaters read the latest state, so installing this once
    // on mount is enough.
    window.removeRow = (name) => {
      setTable((now) => ({ ...now, rows: now.rows.filter(([first]) => first !== name) }))
      setOutsideChanges((count) => count + 1)
    }
  }, [])
  const change = ([{ column, row, value }]: GridChange[]) =>
    setTable((now) => {
      // Looks for the row object the person saw, not its index, which may have shifted. If `a` is
      // removed, `c` moves from 2 to 1 and is still found; if `c` itself is gone, the text goes to
      // `lost`.
      const at = now.rows.indexOf(rows[row])
      return at < 0 ? { ...now, lost: `${now.lost} ${value}` } : { ...now, rows: now.rows.with(at, now.rows[at].with(column, value)) }
    })
  return (
    <div className="relative h-150">
      <DataGrid
        columns={columnsOf(['Task', 'State'], rows)}
        edit={{
          flashed: new Set(),
          onChange: change,
          onPaste(paste) {
            setTable((now) => ({ ...now, rows: [...now.rows, ...rowsOf(paste, 2)] }))
            return [rows.length]
          },
          onRedo: () => {},
          onRenameColumn: () => {},
          onUndo: () => {},
          outsideChanges,
        }}
        rows={rows}
        status={<output>{`${rows.map((values) => values.join(' ').trim()).join(', ')};${lost}`}</output>}
      />
    </div>
  )
}
