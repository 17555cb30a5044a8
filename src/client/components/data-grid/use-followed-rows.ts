import { useLayoutEffect, useRef } from 'react'
import type { GridRow } from './types.ts'

type Shown = readonly { original: GridRow }[]

/** When other writers put rows in or take them out, what stands on a row goes along with it. `move` is told where each row is now. */
export function useFollowedRows(shown: Shown, outsideChanges: number | undefined, move: (placeOf: (row: number) => number) => void): void {
  const latest = useRef({ outsideChanges, shown })
  useLayoutEffect(() => {
    const before = latest.current
    latest.current = { outsideChanges, shown }
    if (before.outsideChanges !== outsideChanges) move((row) => placeOf(before.shown[row]?.original, row, shown))
  })
}

/** The nearest place of the row; its old one if it is gone, or was itself changed. */
function placeOf(wanted: GridRow | undefined, from: number, shown: Shown): number {
  for (let distance = 0; wanted && distance < shown.length; distance++) {
    if (isSame(wanted, shown[from + distance]?.original)) return from + distance
    if (isSame(wanted, shown[from - distance]?.original)) return from - distance
  }
  return from
}

const isSame = (row: GridRow, other: GridRow | undefined): boolean =>
  row === other || (row.length === other?.length && row.every((value, column) => value === other[column]))
