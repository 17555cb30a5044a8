/*
 * Draws one tile of the icon grid: an outer option element and, inside it, the picture with the
 * name or rename field. The outer part takes the position, tab stop, drag state, handlers and ref,
 * and passes the remaining props on to the face. Both parts are memoized with a comparison that
 * looks into the entry field by field, so a reloaded entry with equal values renders neither. A
 * changed position renders the outer element but leaves the face alone.
 */
import { memo, type ReactNode, type RefCallback } from 'react'
import { cn } from '../../../../../kit/tools/cn.ts'
import { FileGenericPreview, FittedFileVisual } from '../../../../../common/file-visuals/file-visual.tsx'
import { FileSystemFolderGlyph } from '../../../../../common/file-visuals/folder-glyph.tsx'
import type { KnownRoom } from '../../../../../kit/name-fit/fit-box.ts'
import { TwoLineTruncate } from '../../../../../kit/name-fit/two-line-truncate.tsx'
import type { ListingEntry } from '../../contracts.ts'
import { shownName } from '../rows/entry-glyph.tsx'
import type { RowHandlers } from '../rows/row-handlers.ts'
import { isSameRow } from '../rows/same-row.ts'
import { ICON_ROW_STRIDE, ICON_TILE_HEIGHT } from './icon-lines.ts'

/** In rem. */
const GLYPH_BOX = { width: 4.75, height: 4 }

type TileFaceProps = {
  entry: ListingEntry
  /** The width of the tile. */
  room: KnownRoom
  isSelected: boolean
  /**
   * Selection wins over this behind the glyph, while behind the name both states have the same
   * color.
   */
  isBeside: boolean
  isMarked: boolean
  /**
   * Replaces the name while it is edited, and also turns off dragging of the tile.
   */
  nameField?: ReactNode
}
type IconTileProps = TileFaceProps & {
  isTabStop: boolean
  draggable: boolean
  /**
   * Compared by identity, like `elementRef`, so a new object here on each render would defeat the
   * memo.
   */
  handlers: RowHandlers
  elementRef: RefCallback<HTMLElement>
  /** The tile's position, from 1, for screen readers, because most of its siblings aren't rendered. */
  place: number
  siblings: number
}

export const IconTile = memo(function IconTile({ draggable, elementRef, handlers, isTabStop, place, siblings, ...face }: IconTileProps) {
  // The height and bottom margin must add up to the stride, 102 + 10 = 112, because the grid
  // computes the top of each line from that stride. Any other sum would shift tiles away from
  // where box selection and scrolling expect them.
  return (
    <div
      aria-posinset={place}
      aria-selected={face.isSelected}
      aria-setsize={siblings}
      className="group/tile block cursor-default rounded-md text-center text-xs select-none"
      data-file-system-item={face.entry.path}
      draggable={draggable && !face.nameField}
      ref={elementRef}
      role="option"
      style={{ height: ICON_TILE_HEIGHT, marginBottom: ICON_ROW_STRIDE - ICON_TILE_HEIGHT }}
      tabIndex={isTabStop ? 0 : -1}
      {...handlers}
    >
      <TileFace {...face} />
    </div>
  )
}, isSameRow)

/** Separate from the tile, whose position changes with every tile inserted before it. */
const TileFace = memo(function TileFace({ entry, isBeside, isMarked, isSelected, nameField, room }: TileFaceProps) {
  const { glyphSrc, hidden, kind } = entry
  // Chooses the glyph, and also tells the name's truncation that a folder has no extension.
  const isFolder = kind === 'folder'
  return (
    <>
      <span
        className={cn(
          'mx-auto mb-1 flex h-16 w-20 items-center justify-center rounded-md',
          isSelected ? 'bg-accent' : isBeside && 'bg-brand-soft',
          isMarked && 'inset-ring-2 inset-ring-ring',
        )}
      >
        {isFolder ? (
          <FileSystemFolderGlyph className={cn('h-13', hidden && 'opacity-50')} src={glyphSrc} />
        ) : (
          <FittedFileVisual
            box={GLYPH_BOX}
            className={cn(hidden && 'opacity-50')}
            file={entry}
            generic={<FileGenericPreview file={entry} width={48} />}
            pageClassName="w-12"
          />
        )}
      </span>
      {nameField ?? (
        <span
          className={cn(
            'inline-block max-w-full rounded-xs px-1 align-top',
            isSelected || isBeside ? 'bg-brand-soft' : 'group-hover/tile:bg-accent',
            hidden && 'text-muted-foreground',
          )}
          data-file-system-name
        >
          <TwoLineTruncate extension={!isFolder} room={room} text={shownName(entry)} />
        </span>
      )}
    </>
  )
}, isSameRow)
