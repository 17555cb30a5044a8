import type { Direction } from './listing-commands.ts'

/** The position of a tile, in pixels within its grid. */
export type TilePlace = { left: number; top: number }

/** Zooming can shift tiles of the same row by a rounding error. */
const SAME_ROW_PX = 2
const isSameRow = (one: TilePlace, other: TilePlace) => Math.abs(one.top - other.top) <= SAME_ROW_PX

type Steps<Entry> = {
  /** As on macOS: an arrow key moves to the tile that is next to the current one on screen, and never wraps to another row. */
  byPlace: boolean
  current: string | null
  direction: Direction
  /** In the order on screen. */
  entries: readonly Entry[]
  /** Returns undefined for a tile that isn't rendered. */
  placeOf: (path: string) => TilePlace | undefined
}

/** The tile that an arrow key moves to. Null if the selection stays. */
export function gridNeighbor<Entry extends { path: string }>({
  byPlace,
  current,
  direction,
  entries,
  placeOf,
}: Steps<Entry>): Entry | null {
  const drawn = entries.flatMap((entry, index) => {
    const place = placeOf(entry.path)
    return place ? [{ entry, index, place }] : []
  })
  const at = current === null ? -1 : entries.findIndex(({ path }) => path === current)
  if (at < 0) {
    if (!byPlace || direction === 'right' || direction === 'down') return entries[0] ?? null
    const width = drawn.filter(({ place }) => isSameRow(place, drawn[0].place)).length
    const lastOfFullRows = width ? entries.length - (entries.length % width) - 1 : -1
    return (direction === 'left' && entries[lastOfFullRows]) || (entries.at(-1) ?? null)
  }

  const here = drawn.find(({ index }) => index === at)
  if (direction === 'left' || direction === 'right') {
    const beside = at + (direction === 'left' ? -1 : 1)
    if (!byPlace || !here) return entries[beside] ?? null
    const next = drawn.find(({ index }) => index === beside)
    if (next && isSameRow(next.place, here.place)) return next.entry
    if (direction === 'left' || at < entries.length - 1) return null
    const above = drawn.filter(
      ({ place }) => place.left > here.place.left + 1 && place.top < here.place.top && !isSameRow(place, here.place),
    )
    return above.toSorted((one, other) => other.place.top - one.place.top || one.place.left - other.place.left)[0]?.entry ?? null
  }

  if (!here) return null
  const lefts = Array.from(new Set(drawn.map(({ place }) => place.left))).toSorted((one, other) => one - other)
  const pitch = Math.min(...lefts.slice(1).map((left, index) => left - lefts[index]))
  let best: { entry: Entry; score: number } | undefined
  for (const { entry, place } of drawn) {
    const down = (place.top - here.place.top) * (direction === 'down' ? 1 : -1)
    const aside = Math.abs(place.left - here.place.left)
    if (down <= SAME_ROW_PX || (byPlace && aside > 1.5 * pitch)) continue
    const score = down * 1000 + aside
    if (!best || score < best.score) best = { entry, score }
  }
  return best?.entry ?? null
}
