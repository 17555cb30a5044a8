import { useLayoutEffect, useRef } from 'react'
import type { GridRow } from './types.ts'

type Shown = readonly { original: GridRow }[]

/** Where a row is now; nothing for one that is gone. */
export type PlaceOf = (row: number) => number | undefined

/** When other writers put rows in or take them out, what stands on a row goes along with it. */
export function useFollowedRows(shown: Shown, outsideChanges: number | undefined, move: (placeOf: PlaceOf) => void): void {
  const latest = useRef({ outsideChanges, shown })
  useLayoutEffect(() => {
    const before = latest.current
    latest.current = { outsideChanges, shown }
    if (before.outsideChanges !== outsideChanges) move((row) => placeAfter(row, before.shown, shown))
  })
}

/** How far from a row that was itself changed another one is looked for that tells where it went. */
const MAX_BESIDE = 20

/** Where a row stands now: where it is found again, or else between the rows that stood beside it. */
export function placeAfter(row: number, before: Shown, shown: Shown): number | undefined {
  for (let beside = 0; beside <= MAX_BESIDE; beside++)
    for (const side of beside ? [beside, -beside] : [0]) {
      const found = nearestPlace(before[row + side]?.original, row + side, shown)
      if (found === undefined) continue
      const place = found - side
      const now = shown[place]?.original
      const isNeighbour = [row - 1, row + 1].some((other) => now && before[other] && isSame(now, before[other].original))
      return now && (!side || !isNeighbour) ? place : undefined
    }
  return undefined
}

function nearestPlace(wanted: GridRow | undefined, from: number, shown: Shown): number | undefined {
  for (let distance = 0; wanted && distance < shown.length; distance++) {
    if (isSame(wanted, shown[from + distance]?.original)) return from + distance
    if (isSame(wanted, shown[from - distance]?.original)) return from - distance
  }
  return undefined
}

const isSame = (row: GridRow, other: GridRow | undefined): boolean =>
  row === other || (row.length === other?.length && row.every((value, column) => value === other[column]))
