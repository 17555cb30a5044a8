/*
 * Lays entries out as a grid of tiles and renders the lines near the visible part. The measured
 * width gives the column count, from which the grid gets its lines and their tops. Rendering,
 * arrow keys, scrolling to an entry and box selection all read that same grid, so they agree on
 * where a tile is. Grid positions start inside the padding, so `PADDING` is added or subtracted
 * wherever they meet positions in the scrolled content.
 */
import { useMemo, useRef } from 'react'
import { isMacOS } from '../../../../../../shared/os-conventions.ts'
import type { Box, ListingNav, ListingViewProps } from '../../contracts.ts'
import { useListingNav } from '../../hooks/use-listing-nav.ts'
import { gridNeighbor } from '../../../../../common/files/listing/grid-neighbor.ts'
import { GroupHeading } from '../rows/group-heading.tsx'
import { revealSpan } from '../rows/reveal.ts'
import { useRowHandlers } from '../rows/row-handlers.ts'
import { Section, sectionsOf } from '../rows/section.tsx'
import { useStackWindow } from '../rows/stack.ts'
import { roomFor, useRoom } from '../rows/use-room.ts'
import { labelOfFolder } from '../rows/folder-label.ts'
import {
  iconColumnsOf,
  iconGridOf,
  ICON_ROW_STRIDE,
  ICON_TILE_HEIGHT,
  ICON_TILE_WIDTH,
  iconLineOf,
  tilesAround,
  tilesTouching,
  type IconLine,
} from './icon-lines.ts'
import { IconTile } from './icon-tile.tsx'

/** Around the tiles, in pixels. */
const PADDING = 12
/** A line holds many tiles, so only a few lines are rendered ahead. This way each scroll step adds little. */
const OVERSCAN = 2

/** Tiles in a grid, with their names under them. */
export function FileSystemIconsView(props: ListingViewProps) {
  const { entries, groupOf, rowElements, viewportRef } = props
  const contentRef = useRef<HTMLDivElement>(null)
  const viewport = useRoom(viewportRef)
  const font = viewport?.font
  // The name has 4 pixels of padding on both sides, which leaves 98 - 8 - 0.5 = 89.5 pixels.
  // Depending on the font alone keeps this object the same when the view is resized, so the tiles
  // needn't render again.
  const name = useMemo(() => font && roomFor({ font, width: ICON_TILE_WIDTH }, 2 * 4), [font])
  // A width of 800 gives floor(786 / 108) = 7 columns. Before the first measurement the width is 0
  // and the result is 1.
  const columns = iconColumnsOf(viewport?.width ?? 0)
  const width = (viewport?.width ?? 0) - 2 * PADDING
  // This walks through all entries, so it is kept until the entries, the columns or the grouping
  // function change.
  const grid = useMemo(() => iconGridOf(entries, columns, groupOf), [columns, entries, groupOf])
  const { end, start } = useStackWindow(grid.stack, { leadingPx: PADDING, overscan: OVERSCAN, step: ICON_ROW_STRIDE, viewportRef })

  const move: ListingNav['move'] = (direction) => {
    // Stays -1 both without a selection and when the selected path isn't among the entries.
    const at = props.selectedPath === null ? -1 : entries.findIndex(({ path }) => path === props.selectedPath)
    // `tilesAround` reads the first line of tiles, which an empty grid doesn't have.
    if (!entries.length) return true
    const { from, placeOf, to } = tilesAround(grid, Math.max(0, at), width)
    // Without a current tile, the search gets all entries, but only those around the first tile
    // have places.
    const near = at < 0 ? entries : entries.slice(from, to)
    const offset = at < 0 ? 0 : from
    // `placeOf` takes an index in the whole list. If `from` is 14, the tile at 2 in `near` is the
    // entry at 16.
    const places = new Map(near.slice(0, to - from).map(({ path }, index) => [path, placeOf(index + offset)]))
    const entry = gridNeighbor({
      byPlace: isMacOS(),
      current: at < 0 ? null : props.selectedPath,
      direction,
      entries: near,
      placeOf: (path) => places.get(path),
    })
    return entry ? { entry, order: entries } : true
  }
  useListingNav(props.navRef, {
    rows: entries,
    move,
    reveal(path) {
      const index = entries.findIndex((entry) => entry.path === path)
      if (index < 0) return
      // A new measurement only reaches `grid` with the next render.
      const drawn = viewport ? grid : iconGridOf(entries, iconColumnsOf(viewportRef.current?.clientWidth ?? 0), groupOf)
      // The line's top without `PADDING` is 12 pixels above the tile, and the size of 102 + 24 =
      // 126 ends 12 pixels below it, so the tile is revealed with space around it.
      revealSpan(viewportRef.current, { start: drawn.stack[iconLineOf(drawn, index)], size: ICON_TILE_HEIGHT + 2 * PADDING })
    },
    // Before the first measurement, no tile has its place yet.
    ...(viewport && { topOf: (index) => PADDING + grid.stack[iconLineOf(grid, index)] }),
  })
  // Moves the box from content positions to grid positions: a left edge at 12 becomes 0, where the
  // first column starts.
  const touched = ({ bottom, left, right, top }: Box) => {
    const box = { bottom: bottom - PADDING, left: left - PADDING, right: right - PADDING, top: top - PADDING }
    return tilesTouching(grid, box, width).map((index) => entries[index].path)
  }
  const { onEmptyPointerDown, rowHandlers } = useRowHandlers(props, {
    boxes: { contentRef, touched, viewportRef },
    // Shift-click follows the order of the entries across lines and groups.
    orderOf: () => entries,
  })

  const drawLine = (line: IconLine) => {
    if (line.type === 'heading')
      return <GroupHeading aria-hidden className="col-span-full" isFirst={line.isFirst} key={`group:${line.group}`} label={line.group} />
    // Tiles wait for the font, because their names are shortened to a measured room. Headings
    // don't need it.
    if (!name) return []
    return entries.slice(line.from, line.to).map((entry, index) => {
      const { path } = entry
      return (
        <IconTile
          draggable={props.draggable}
          elementRef={rowElements.refOf(path)}
          entry={entry}
          handlers={rowHandlers}
          isBeside={props.openBesidePath === path}
          isMarked={props.menuTargetPath === path || props.dropTargetPath === path}
          isSelected={props.selection.has(path)}
          isTabStop={props.tabStopPath === path}
          key={path}
          nameField={props.renamingPath === path ? props.renderNameField('text-xs text-center') : undefined}
          place={line.from + index + 1}
          room={name}
          siblings={entries.length}
        />
      )
    })
  }
  return (
    <div className="size-full overflow-x-hidden overflow-y-auto text-xs [overflow-anchor:none]" ref={viewportRef}>
      <div
        aria-label={labelOfFolder(props)}
        aria-multiselectable
        className="relative grid min-h-full content-start justify-between"
        onPointerDown={onEmptyPointerDown}
        ref={contentRef}
        role="listbox"
        style={{
          gridTemplateColumns: `repeat(${columns},${ICON_TILE_WIDTH}px)`,
          height: grid.stack[grid.lines.length] + 2 * PADDING,
          padding: `${PADDING + grid.stack[start]}px ${PADDING}px ${PADDING}px`,
        }}
      >
        {sectionsOf(grid.lines.slice(start, end), ({ group }) => group).map(({ label, lines }) => (
          <Section key={label ?? ''} label={label}>
            {lines.flatMap(drawLine)}
          </Section>
        ))}
      </div>
    </div>
  )
}
