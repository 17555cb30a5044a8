/*
 * Draws one entry of the gallery's strip as a square option: a folder's glyph, or a small visual
 * of the file. The gallery view works out the flags and the place, and passes in the shared
 * handlers. The tile is memoised, and isSameRow decides when it can skip a redraw.
 */
import { memo, type RefCallback } from 'react'
import { cn } from '../../../../../kit/tools/cn.ts'
import { FileGenericPreview, FittedFileVisual } from '../../../../../common/file-visuals/file-visual.tsx'
import { FileSystemFolderGlyph } from '../../../../../common/file-visuals/folder-glyph.tsx'
import type { ListingEntry } from '../../contracts.ts'
import { shownName } from '../rows/entry-glyph.tsx'
import type { RowHandlers } from '../rows/row-handlers.ts'
import { isSameRow } from '../rows/same-row.ts'

/** In pixels. */
export const GALLERY_TILE = 56
const BOX = { width: 2.875, height: 2.875 }

type GalleryTileProps = {
  entry: ListingEntry
  /**
   * Set for the selected entry that the stage shows. Its tile is the strip's tab stop.
   */
  isActive: boolean
  isSelected: boolean
  isMarked: boolean
  draggable: boolean
  handlers: RowHandlers
  elementRef: RefCallback<HTMLElement>
  place: number
  siblings: number
}

export const GalleryTile = memo(function GalleryTile({
  elementRef,
  entry,
  handlers,
  isActive,
  isMarked,
  isSelected,
  ...props
}: GalleryTileProps) {
  const { glyphSrc, hidden, kind, path } = entry
  // Given as label and tooltip, as the tile has no text element for the name.
  const name = shownName(entry)
  // The active entry looks selected and is announced as such even if the selection set doesn't
  // contain it.
  const isPicked = isActive || isSelected
  return (
    <div
      aria-label={name}
      aria-posinset={props.place}
      aria-selected={isPicked}
      aria-setsize={props.siblings}
      className={cn(
        'flex shrink-0 cursor-default items-center justify-center rounded-md -outline-offset-3 select-none',
        isPicked ? 'bg-accent inset-ring inset-ring-ring/40' : 'hover:bg-accent',
        isMarked && 'inset-ring-2 inset-ring-ring',
        hidden && 'opacity-50',
      )}
      data-file-system-item={path}
      draggable={props.draggable}
      ref={elementRef}
      role="option"
      style={{ height: GALLERY_TILE, width: GALLERY_TILE }}
      tabIndex={isActive ? 0 : -1}
      title={name}
      {...handlers}
    >
      {kind === 'folder' ? (
        <FileSystemFolderGlyph className="h-9" src={glyphSrc} />
      ) : (
        <FittedFileVisual box={BOX} file={entry} generic={<FileGenericPreview file={entry} width={36} />} pageClassName="w-9" />
      )}
    </div>
  )
}, isSameRow)
