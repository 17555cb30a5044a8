/*
 * Puts a large view of one entry above a horizontal strip of the folder's entries. The selected
 * entry, or else the first, is staged. For a file, an effect asks the stage to show its path, and
 * the stage supplies the paths that get a host element, of which just the current one is visible.
 * The strip draws a window of its tiles: a fixed stride turns an index into an offset for the
 * window, the padding and scrolling to a tile.
 */
import { useEffect, useRef } from 'react'
import { cn } from '../../../../../kit/tools/cn.ts'
import { FileSystemFolderGlyph } from '../../../../../common/file-visuals/folder-glyph.tsx'
import { MiddleTruncate } from '../../../../../kit/name-fit/middle-truncate.tsx'
import type { ListingNav, ListingViewProps } from '../../contracts.ts'
import { useListingNav } from '../../hooks/use-listing-nav.ts'
import { entryKindLabel } from '../../../../../common/files/listing/kinds.ts'
import { formatByteSize } from '../../../../../common/files/listing/sorting.ts'
import { useVirtualWindow } from '../../../../../common/files/listing/virtual-window.ts'
import { shownName } from '../rows/entry-glyph.tsx'
import { labelOfFolder } from '../rows/folder-label.ts'
import { revealSpan } from '../rows/reveal.ts'
import { useRowHandlers } from '../rows/row-handlers.ts'
import { GALLERY_TILE, GalleryTile } from './gallery-tile.tsx'

/**
 * The tile and the strip's 4 px gap, so 60 px. It has to change together with the gap class, or
 * tiles drift from the computed offsets.
 */
const STRIDE = GALLERY_TILE + 4
const PADDING = 8

/** A large preview of the selected entry, or of the first if none is selected, above a strip with everything in the folder. */
export function FileSystemGalleryView(props: ListingViewProps) {
  const { entries, rowElements, selectedEntry: active, selection, stage } = props
  const stripRef = useRef<HTMLDivElement>(null)
  const { end, start } = useVirtualWindow({
    count: entries.length,
    horizontal: true,
    itemStride: STRIDE,
    leadingPx: PADDING,
    viewportRef: stripRef,
  })
  const staged = active ?? entries.at(0)
  // Undefined for a folder, whose glyph is drawn directly, and for an empty listing.
  const stagedFile = staged?.kind === 'file' ? staged.path : undefined

  const move: ListingNav['move'] = (direction) => {
    if (direction === 'up' || direction === 'down') return false
    // Without a selected entry, left and right both begin at the first tile, even though it is
    // already on the stage.
    const at = active ? entries.findIndex(({ path }) => path === active.path) : -1
    if (at < 0) return entries[0] ? { entry: entries[0], order: null } : false
    const entry = entries[at + (direction === 'left' ? -1 : 1)]
    return entry ? { entry, order: entries } : false
  }
  const reveal = (path: string) => {
    const index = entries.findIndex((entry) => entry.path === path)
    // Leaves the padding free on both sides of the tile. The tile at index 3 covers 188 to 244,
    // and the span covers 180 to 252.
    if (index >= 0) revealSpan(stripRef.current, { horizontal: true, start: index * STRIDE, size: GALLERY_TILE + 2 * PADDING })
  }
  useListingNav(props.navRef, { rows: entries, move, reveal })
  const { rowHandlers } = useRowHandlers(props, {
    orderOf: () => entries,
    onMenu: (entry) => {
      // An entry outside the selection gets selected, while one inside it leaves a selection of
      // several as it is.
      if (!selection.has(entry.path)) props.onSelect(entry)
    },
  })

  // Taken out of the stage so that the effect depends on this function and the path, not on the
  // stage object.
  const { show } = stage
  useEffect(() => {
    if (stagedFile !== undefined) show(stagedFile)
  }, [stagedFile, show])

  // Hidden hosts stay in the document and are made inert, so they can't take focus. In the strip,
  // the start padding stands in for the undrawn tiles: if drawing begins at index 5, it is 8 + 300
  // = 308 px. The last tile has no gap after it, so ten tiles need 600 - 4 + 16 = 612 px.
  return (
    <div className="flex size-full min-h-0 flex-col">
      <div className="relative min-h-0 flex-1" data-file-system-stage>
        {stage.paths.map((path) => (
          <div
            className={cn(
              'absolute inset-3 flex items-center justify-center',
              path !== stagedFile && 'pointer-events-none invisible opacity-0',
            )}
            inert={path !== stagedFile}
            key={path}
            ref={stage.hostRef(path)}
          />
        ))}
        {staged?.kind === 'folder' && (
          <div className="absolute inset-3 flex items-center justify-center">
            <FileSystemFolderGlyph className="h-32 max-h-full" src={staged.glyphSrc} />
          </div>
        )}
      </div>
      {staged && (
        <div className="flex shrink-0 flex-col items-center px-4 pb-2 text-center">
          {props.renamingPath === staged.path ? (
            props.renderNameField('text-sm font-medium text-center')
          ) : (
            <span className="flex max-w-full text-sm font-medium" data-file-system-name>
              <MiddleTruncate extension={staged.kind === 'file'} text={shownName(staged)} />
            </span>
          )}
          <span className="text-xs text-muted-foreground tabular-nums">
            {[entryKindLabel(staged), staged.kind === 'file' && formatByteSize(staged.size)].filter(Boolean).join(', ')}
          </span>
        </div>
      )}
      <div
        className="shrink-0 overflow-x-auto overflow-y-hidden border-t border-border [overflow-anchor:none]"
        onWheel={({ currentTarget, deltaX, deltaY }) => {
          // A mouse wheel only scrolls vertically.
          if (!deltaX) currentTarget.scrollLeft += deltaY
        }}
        ref={stripRef}
      >
        <div
          aria-label={labelOfFolder(props)}
          aria-multiselectable
          aria-orientation="horizontal"
          className="flex gap-1"
          role="listbox"
          style={{ padding: PADDING, paddingInlineStart: PADDING + start * STRIDE, width: entries.length * STRIDE - 4 + 2 * PADDING }}
        >
          {entries.slice(start, end).map((entry, index) => {
            const { path } = entry
            return (
              <GalleryTile
                draggable={props.draggable}
                elementRef={rowElements.refOf(path)}
                entry={entry}
                handlers={rowHandlers}
                isActive={active?.path === path}
                isMarked={props.menuTargetPath === path || props.dropTargetPath === path}
                isSelected={selection.has(path)}
                key={path}
                place={start + index + 1}
                siblings={entries.length}
              />
            )
          })}
        </div>
      </div>
    </div>
  )
}
