import { useLayoutEffect, useRef, useState } from 'react'
import { matchRecords } from '../../../shared/delimited-text/match-records.ts'
import { only, resolveRange, type Position, type Selection } from './selection.ts'
import type { GridRow } from './types.ts'

type Shown = readonly { index: number }[]

type Place = { place: number; isSame: boolean; isRemoved?: true }
/** Where a row is now, or what took its place. If it was removed, that is the row below it. Undefined for a row that isn't shown. */
export type PlaceOf = (row: number) => Place | undefined

/** Where a column is now, by its position among the visible ones. */
export type ColumnOf = (column: number) => number

type Followed = {
  /** The names of the visible columns. */
  columns: readonly string[]
  /** Whether the person is in the table, and not in the filter's field. */
  hasKeyboard: () => boolean
  kept: KeptRows
  /** The names of all columns, in the order of the rows' cells. */
  names: readonly string[]
  /** Counts the changes that came from other writers. */
  outsideChanges: number | undefined
  rows: readonly GridRow[]
  selection: Selection | undefined
  shown: Shown
  /** Changes when the person sorts the table. */
  sorting: unknown
  /** The filter's. */
  words: string
  /** Called with the new selection and with functions that say where any cell went, for other things that are attached to cells. */
  onMoved: (selection: Selection | undefined, moved: { columnOf: ColumnOf; placeOf: PlaceOf }, isOwn: boolean) => void
}

/** Rows by their number that are shown whatever the filter, until the selection leaves them. */
type KeptRows = ReadonlySet<number>
const NONE: KeptRows = new Set()
export const useKeptRows = () => useState(NONE)

/**
 * Keeps the selection and whatever else is attached to a row on that row when the table changes, so that the person can go on typing.
 * Returns a function that selects rows that are being added.
 */
export function useFollowedRows(followed: Followed, keep: (rows: KeptRows) => void): (rows: readonly number[]) => void {
  const { columns, hasKeyboard, kept, names, onMoved, outsideChanges, rows, shown, sorting, words } = followed
  const latest = useRef({ columns, kept, names, outsideChanges, rows, shown, sorting, words })
  const asked = useRef<readonly number[]>(undefined)
  /** What was selected when the filter hid it, and the rows that were shown then. It is selected again when the filter shows it. */
  const hidden = useRef<{ selection: Selection; shown: Shown }>(undefined)
  useLayoutEffect(() => {
    const isRefiltered = latest.current.words !== words
    const isElsewhere = isRefiltered && !hasKeyboard()
    const back = isElsewhere && !followed.selection ? hidden.current : undefined
    const selection = followed.selection ?? back?.selection
    const before = { ...latest.current, ...(back && { shown: back.shown }) }
    const now = { columns, kept, names, outsideChanges, rows, shown, sorting, words }
    const bounds = resolveRange({ columnCount: Infinity, rowCount: before.shown.length, selection })
    const selected = () => (bounds ? before.shown.slice(bounds.firstRow, bounds.lastRow + 1).map(({ index }) => index) : [])
    const leave = (on: readonly number[]) => {
      const left = kept.size ? kept.intersection(new Set(on)) : kept
      if (left.size < kept.size) keep(left)
    }
    const isSameTable = before.rows === rows
    const isSorted = before.sorting !== sorting
    if (selection || !isSameTable || isSorted) hidden.current = undefined
    if (isSameTable && !isSorted && !isRefiltered && before.kept === kept && (!kept.size || before.shown === shown)) {
      latest.current = now
      if (kept.size) leave(selected())
      return
    }

    const isOutside = before.outsideChanges !== outsideChanges
    const isRenumbered = !isSameTable && !isOutside && !keepsNumbers(before.rows, rows)
    let after: ReturnType<typeof placesAfter> | undefined
    const numberNow = (row: number | undefined): Place | undefined => {
      if (row === undefined || isRenumbered) return undefined
      if (!isOutside || isSameTable) return { place: row, isSame: true }
      // The new row at the end stays there, below the rows of others.
      if (row === before.rows.length) return { place: rows.length, isSame: true }
      after ??= placesAfter(before.rows, withColumns(before.names, names, rows))
      return after(row)
    }
    const placeOfNumber = placesIn(shown)
    const placeOf: PlaceOf = (on) => {
      const number = numberNow(before.shown[on]?.index)
      if (number?.isRemoved) {
        for (const { index } of before.shown.slice(on + 1)) {
          const below = numberNow(index)
          const place = below?.isSame ? placeOfNumber(below.place) : undefined
          if (place !== undefined) return { place, isSame: false, isRemoved: true }
        }
      }
      const place = placeOfNumber(number?.place)
      return number && place !== undefined ? { ...number, place } : undefined
    }
    const moves = { placeOf, columnOf: isOutside ? columnsAfter(before.columns, columns) : (column: number) => column }
    const { current: added } = asked
    const ends = selection ? [selection.anchor.row, selection.focus.row].map((place) => numberNow(before.shown[place]?.index)) : []
    const rowsNow = isOutside ? ends : selected().map(numberNow)
    const wanted = added ?? rowsNow.flatMap((one) => (one?.isSame ? [one.place] : []))
    // The next render shows them, before the browser paints.
    if (words && !isElsewhere && wanted.some((one) => placeOfNumber(one) === undefined && !kept.has(one))) return keep(new Set(wanted))

    latest.current = now
    if (selection && isElsewhere && !placeOf(selection.focus.row)) {
      hidden.current = { selection, shown: before.shown }
      return onMoved(undefined, moves, false)
    }
    asked.current = undefined
    leave(wanted)
    const place = placeOfNumber(added?.[0])
    if (added && place !== undefined) {
      // In a sorted table, the new rows may be apart, and selecting the range would include others.
      const isTogether = added.every((one, index) => shown[place + index]?.index === one)
      const first = { row: place, column: 0 }
      return onMoved(isTogether ? { anchor: { row: place + added.length - 1, column: 0 }, focus: first } : only(first), moves, true)
    }
    if (!selection) return onMoved(undefined, moves, !isOutside)
    const last = Math.max(shown.length - 1, 0)
    const follow = ({ column, row }: Position) => ({ column: moves.columnOf(column), row: placeOf(row)?.place ?? Math.min(row, last) })
    const moved = { ...selection, anchor: follow(selection.anchor), focus: follow(selection.focus) }
    // If the selected rows are no longer next to each other, selecting the range would include others.
    const shift = moved.focus.row - selection.focus.row
    const isTogether = isOutside || selected().every((one, index) => shown[(bounds?.firstRow ?? 0) + index + shift]?.index === one)
    // Whoever sorts a table wants to see its beginning.
    return onMoved(isTogether || isRenumbered ? moved : only(moved.focus), moves, !isOutside && !isSorted && !isElsewhere)
  })
  return (added) => {
    if (added.length) asked.current = added
  }
}

/** A column keeps its name when a program puts others before it. */
export function columnsAfter(before: readonly string[], now: readonly string[]): ColumnOf {
  const isOnly = (names: readonly string[], name: string) => names.indexOf(name) === names.lastIndexOf(name)
  return (column) => {
    const name = before[column]
    return name && now.includes(name) && isOnly(before, name) && isOnly(now, name) ? now.indexOf(name) : column
  }
}

/** Rows with their cells in the columns of an earlier version, so that they can be compared with its rows. */
export function withColumns(before: readonly string[], names: readonly string[], rows: readonly GridRow[]): readonly GridRow[] {
  const columnOf = columnsAfter(before, names)
  const columns = before.map((_, column) => columnOf(column))
  return columns.every((now, column) => now === column) ? rows : rows.map((row) => columns.map((column) => row[column] ?? ''))
}

/** Whether rows have only been changed, or added or removed at the end, so that each of the others has the number it had. */
export function keepsNumbers(before: readonly GridRow[], rows: readonly GridRow[]): boolean {
  if (before.length === rows.length) return true
  const [fewer, more] = before.length < rows.length ? [before, rows] : [rows, before]
  return fewer.every((row, index) => row === more[index] || row.every((value, column) => value === more[index]?.[column]))
}

/** Finds the position of a row by its number. The two are equal unless the table is sorted or filtered. */
export function placesIn(shown: Shown): (row: number | undefined) => number | undefined {
  let places: Map<number, number> | undefined
  return (row) => {
    if (row === undefined || shown[row]?.index === row) return row
    places ??= new Map(shown.map(({ index }, place) => [index, place]))
    return places.get(row)
  }
}

/**
 * Where rows are after another writer's change, matched by the same rules as edits. For a row that is gone, returns the one that took its
 * place, with `isSame` false. `isRemoved` says that none did, and the rows below have moved up.
 */
export function placesAfter(before: readonly GridRow[], rows: readonly GridRow[]): (row: number) => Place {
  const places = matchRecords(recordsOf(before), recordsOf(rows))
  return (row) => {
    const place = places[row] ?? -1
    if (place >= 0) return { place, isSame: true }
    let above = row - 1
    while (above >= 0 && (places[above] ?? -1) < 0) above--
    let below = row + 1
    while (below < before.length && (places[below] ?? -1) < 0) below++
    const taken = (places[above] ?? -1) + row - above
    const isRemoved = taken >= (places[below] ?? rows.length)
    return { place: Math.max(0, Math.min(taken, rows.length - 1)), isSame: false, ...(isRemoved && { isRemoved }) }
  }
}

const recordsOf = (rows: readonly GridRow[]) => ({
  headerRecord: -1,
  keyOf: (row: number) => (rows[row] ?? []).join('\0'),
  values: rows,
})
