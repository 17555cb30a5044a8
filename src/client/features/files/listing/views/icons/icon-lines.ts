import type { Box, ListingEntry } from '../../contracts.ts'
import type { TilePlace } from '../../../../../common/files/listing/grid-neighbor.ts'
import type { FileSystemGroup } from '../../../../../common/files/listing/sorting.ts'
import { GROUP_GAP, GROUP_HEADING } from '../rows/group-heading.tsx'
import { rowsWithin, stackOf, type Stack } from '../rows/stack.ts'

// The size of a tile in pixels. Tiles are spread over the width of their line.
export const ICON_TILE_WIDTH = 98
export const ICON_TILE_HEIGHT = 102
const ICON_TILE_GAP_X = 10
export const ICON_ROW_STRIDE = 112

/** A line of the tiles from `from` up to `to`, or the heading of a group. */
export type IconLine = { type: 'tiles'; from: number; to: number; group?: string } | { type: 'heading'; group: string; isFirst: boolean }
type IconGrid = { lines: readonly IconLine[]; stack: Stack; columns: number }

/** How many tiles a line has, in an element of this width with its padding. */
export const iconColumnsOf = (width: number): number =>
  Math.max(1, Math.floor((width - 24 + ICON_TILE_GAP_X) / (ICON_TILE_WIDTH + ICON_TILE_GAP_X)))

export function iconGridOf(
  entries: readonly ListingEntry[],
  columns: number,
  groupOf?: (entry: ListingEntry) => FileSystemGroup,
): IconGrid {
  const lines: IconLine[] = []
  let from = 0
  while (from < entries.length) {
    const group = groupOf?.(entries[from]).label
    let end = from + 1
    if (groupOf) while (end < entries.length && groupOf(entries[end]).label === group) end++
    else end = entries.length
    if (group !== undefined) lines.push({ type: 'heading', group, isFirst: from === 0 })
    for (; from < end; from += columns)
      lines.push({ type: 'tiles', from, to: Math.min(end, from + columns), ...(group !== undefined && { group }) })
    from = end
  }
  return { columns, lines, stack: stackOf(lines, heightOf) }
}

const heightOf = (line: IconLine) => (line.type === 'tiles' ? ICON_ROW_STRIDE : GROUP_HEADING + (line.isFirst ? 0 : GROUP_GAP))

export function iconLineOf({ lines }: IconGrid, index: number): number {
  let [low, high] = [0, lines.length - 1]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (startOf(lines, middle) <= index) low = middle
    else high = middle - 1
  }
  return low
}
const startOf = (lines: readonly IconLine[], at: number): number => {
  const line = lines[at]
  // A heading is always followed by the tiles of its group.
  return line.type === 'tiles' ? line.from : startOf(lines, at + 1)
}

const tileLeft = (column: number, { columns }: Pick<IconGrid, 'columns'>, width: number): number =>
  columns > 1 ? (column * (width - ICON_TILE_WIDTH)) / (columns - 1) : 0

/** The tiles that a box touches, line by line. */
export function tilesTouching(grid: IconGrid, box: Box, width: number): readonly number[] {
  const touched: number[] = []
  const { end, start } = rowsWithin(grid.stack, box.top, box.bottom)
  for (let at = start; at < end; at++) {
    const line = grid.lines[at]
    const top = grid.stack[at]
    if (line.type !== 'tiles' || top > box.bottom || top + ICON_TILE_HEIGHT < box.top) continue
    for (let index = line.from; index < line.to; index++) {
      const left = tileLeft(index - line.from, grid, width)
      if (left <= box.right && left + ICON_TILE_WIDTH >= box.left) touched.push(index)
    }
  }
  return touched
}

/** The tiles of the lines around an entry, with their positions. An arrow key can't reach any others. */
export function tilesAround(
  grid: IconGrid,
  index: number,
  width: number,
): { from: number; to: number; placeOf: (index: number) => TilePlace } {
  const here = iconLineOf(grid, index)
  const near = grid.lines.flatMap((line, at) => (line.type === 'tiles' && Math.abs(at - here) <= 2 ? line : []))
  return {
    from: near[0].from,
    to: near.at(-1)!.to,
    placeOf(tile) {
      const at = iconLineOf(grid, tile)
      const line = grid.lines[at]
      return { left: tileLeft(line.type === 'tiles' ? tile - line.from : 0, grid, width), top: grid.stack[at] }
    },
  }
}
