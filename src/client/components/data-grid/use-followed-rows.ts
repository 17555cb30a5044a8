import { useLayoutEffect, useRef, useState } from 'react'
import { only, resolveRange, type Position, type Selection } from './selection.ts'
import type { GridRow } from './types.ts'

type Shown = readonly { index: number }[]

/** Where a row is now; nothing for one that is gone. */
export type PlaceOf = (row: number) => number | undefined

type Followed = {
  isFiltered: boolean
  kept: KeptRows
  /** Counts the changes that came from other writers. */
  outsideChanges: number | undefined
  rows: readonly GridRow[]
  selection: Selection | undefined
  shown: Shown
  /** Hears where the selection is now, and where other things went that stand on rows. */
  onMoved: (selection: Selection | undefined, placeOf: PlaceOf, isOwn: boolean) => void
}

/** Rows by their number that are shown whatever the filter, until the selection leaves them. */
type KeptRows = ReadonlySet<number>
const NONE: KeptRows = new Set()
export const useKeptRows = () => useState(NONE)

/**
 * When the table changes, what stands on a row goes along with it, wherever sorting and filter put it: the person goes on writing where they
 * were. Answers how to go to a row that is about to be put in.
 */
export function useFollowedRows(followed: Followed, keep: (rows: KeptRows) => void): (row: number) => void {
  const { isFiltered, kept, onMoved, outsideChanges, rows, selection, shown } = followed
  const latest = useRef({ kept, outsideChanges, rows, shown })
  const asked = useRef<number>(undefined)
  useLayoutEffect(() => {
    const before = latest.current
    const now = { kept, outsideChanges, rows, shown }
    const bounds = resolveRange({ columnCount: Infinity, rowCount: before.shown.length, selection })
    const selected = () => (bounds ? before.shown.slice(bounds.firstRow, bounds.lastRow + 1).map(({ index }) => index) : [])
    const leave = (on: readonly number[]) => {
      const left = kept.size ? kept.intersection(new Set(on)) : kept
      if (left.size < kept.size) keep(left)
    }
    const isSameTable = before.rows === rows
    if (isSameTable && before.kept === kept && (!kept.size || before.shown === shown)) {
      latest.current = now
      if (kept.size) leave(selected())
      return
    }

    const isOutside = before.outsideChanges !== outsideChanges
    const isRenumbered = !isSameTable && !isOutside && before.rows.length !== rows.length
    const numberNow = (row: number | undefined) => {
      if (row === undefined || isRenumbered) return undefined
      return isOutside && !isSameTable ? placeAfter(row, before.rows, rows) : row
    }
    const placeOfNumber = placesIn(shown)
    const placeOf: PlaceOf = (place) => placeOfNumber(numberNow(before.shown[place]?.index))
    const { current: row } = asked
    const ends = selection ? [selection.anchor.row, selection.focus.row].map((place) => numberNow(before.shown[place]?.index)) : []
    const wanted = (row === undefined ? (isOutside ? ends : selected().map(numberNow)) : [row]).filter((one) => one !== undefined)
    // They are shown in the next pass, before anything is drawn.
    if (isFiltered && wanted.some((one) => placeOfNumber(one) === undefined && !kept.has(one))) return keep(new Set(wanted))

    latest.current = now
    asked.current = undefined
    leave(wanted)
    const place = placeOfNumber(row)
    if (place !== undefined) return onMoved(only({ row: place, column: 0 }), placeOf, true)
    if (!selection) return onMoved(undefined, placeOf, !isOutside)
    const follow = (position: Position) => ({ ...position, row: placeOf(position.row) ?? position.row })
    const moved = { anchor: follow(selection.anchor), focus: follow(selection.focus) }
    // Rows that no longer stand together would have others between them.
    const shift = moved.focus.row - selection.focus.row
    const isTogether = isOutside || selected().every((one, index) => shown[(bounds?.firstRow ?? 0) + index + shift]?.index === one)
    return onMoved(isTogether || isRenumbered ? moved : only(moved.focus), placeOf, !isOutside)
  })
  return (next) => {
    asked.current = next
  }
}

/** Rows stand by their number, unless they are sorted or filtered. */
function placesIn(shown: Shown): (row: number | undefined) => number | undefined {
  let places: Map<number, number> | undefined
  return (row) => {
    if (row === undefined || shown[row]?.index === row) return row
    places ??= new Map(shown.map(({ index }, place) => [index, place]))
    return places.get(row)
  }
}

/** How far from a row that was itself changed another one is looked for that tells where it went. */
const MAX_BESIDE = 20

/** Where a row stands after others wrote: where it is found again, or else between the rows that stood beside it. */
export function placeAfter(row: number, before: readonly GridRow[], rows: readonly GridRow[]): number | undefined {
  for (let beside = 0; beside <= MAX_BESIDE; beside++)
    for (const side of beside ? [beside, -beside] : [0]) {
      const found = nearestPlace(before[row + side], row + side, rows)
      if (found === undefined) continue
      const place = found - side
      const now = rows[place]
      const isNeighbour = [row - 1, row + 1].some((other) => now && before[other] && isSame(now, before[other]))
      return now && (!side || !isNeighbour) ? place : undefined
    }
  return undefined
}

function nearestPlace(wanted: GridRow | undefined, from: number, rows: readonly GridRow[]): number | undefined {
  for (let distance = 0; wanted && distance < rows.length; distance++) {
    if (isSame(wanted, rows[from + distance])) return from + distance
    if (isSame(wanted, rows[from - distance])) return from - distance
  }
  return undefined
}

const isSame = (row: GridRow, other: GridRow | undefined): boolean =>
  row === other || (row.length === other?.length && row.every((value, column) => value === other[column]))
