/*
 * Shows a path of folders side by side, with a preview at the end if a single file is selected.
 * The selection and the current folder determine the trail, and the trail determines the columns
 * and what is loaded. Keyboard moves and the row handlers report through the props, and the new
 * selection then leads to a new trail. Each column registers a function to reveal a row, so a move
 * can scroll the column that lists its target. Hooks below hold the sideways scroll position, the
 * common width during a drag, and the folder the pointer rests on.
 */
import { useEffect, useLayoutEffect, useRef, useState, type CSSProperties, type PointerEvent } from 'react'
import { cn } from '../../../../../kit/tools/cn.ts'
import { ColumnEdge, type EdgeDrag } from '../../../../../kit/ui/column-edge.tsx'
import type { ListingEntry, ListingNav, ListingViewProps } from '../../contracts.ts'
import { useListingNav } from '../../hooks/use-listing-nav.ts'
import { entryKindLabel } from '../../../../../common/files/listing/kinds.ts'
import { pathParent } from '../../../../../common/files/listing/listing-index.ts'
import { BesideBackRow } from '../../pieces/beside-back-row.tsx'
import { FileSystemGalleryStage } from '../gallery/gallery-stage.tsx'
import { labelOfFolder } from '../rows/folder-label.ts'
import { shownName } from '../rows/entry-glyph.tsx'
import { useRowHandlers } from '../rows/row-handlers.ts'
import { columnTopsOf, FileSystemColumn } from './column.tsx'
import { columnsTrailOf } from './columns-trail.ts'
import { FileSystemInformation } from './information.tsx'

const NARROWEST_PX = 140
const WIDEST_PX = 720
/** How long the pointer must rest on a folder before it is loaded ahead. */
const REST_MS = 120
/**
 * One shared set, so that columns without the selection get the same value at each render and
 * their memo isn't defeated by it.
 */
const NONE: ReadonlySet<string> = new Set()

/** A column for each folder on the way to the selection. Beside an open file, only the last column is shown. */
export function FileSystemColumnsView(props: ListingViewProps) {
  const { childrenOf, index, loadChildren, openBesidePath, selectedEntry, selectedPath, selection } = props
  const trail = columnsTrailOf({
    columnsFrom: props.columnsFrom,
    folder: props.folder,
    isSeveral: selection.size > 1,
    selectedPath,
  })
  const active = childrenOf(trail.active)
  const isBeside = openBesidePath !== null
  const [reveals] = useState(() => new Map<string, (path: string) => void>())

  // With nothing selected in the columns, any direction goes to the first entry of the active
  // column. Up and down stay in that column and return its order, while left and right return null
  // for it. False means there is nowhere to go.
  const move: ListingNav['move'] = (direction) => {
    const at = trail.isStanding ? active.findIndex(({ path }) => path === selectedPath) : -1
    if (at < 0 || !selectedEntry) return active[0] ? { entry: active[0], order: null } : false
    if (direction === 'up' || direction === 'down') {
      const entry = active[at + (direction === 'up' ? -1 : 1)]
      return entry ? { entry, order: active } : false
    }
    if (direction === 'left') {
      // The first column's folder has no row here, so left stops there. From 'a/b/c' in columns
      // that start at 'a/', it goes to 'a/b/', and from there no further.
      const parent = selectedEntry.parentPath === props.columnsFrom ? undefined : index.folders.get(selectedEntry.parentPath)
      return parent ? { entry: parent, order: null } : false
    }
    const child = selectedEntry.kind === 'folder' ? childrenOf(selectedEntry.path)[0] : undefined
    return child ? { entry: child, order: null } : false
  }
  useListingNav(props.navRef, {
    rows: active,
    move,
    reveal: (path) => reveals.get(pathParent(path))?.(path),
    topOf: columnTopsOf(active, props.groupOf),
  })
  const { rowHandlers } = useRowHandlers(props, { orderOf: ({ parentPath }) => childrenOf(parentPath) })

  const trailKey = trail.paths.at(-1)!
  // Asks for the ancestors as well as the last folder: 'a/b/' loads 'a/' and then 'a/b/'.
  useEffect(() => {
    for (let end = trailKey.indexOf('/'); end >= 0; end = trailKey.indexOf('/', end + 1)) loadChildren(trailKey.slice(0, end + 1))
  }, [loadChildren, trailKey])

  const sideways = useSidewaysScroll(`${trail.paths[0]}:${trailKey}`, !isBeside)
  const { dragRef, draw, keep, width } = useColumnWidth(props)
  const resting = useRestingFolder(props.onFolderHover)

  const drawColumn = (path: string, at: number) => {
    // Passes a path on only to the column that lists it, so a new menu or drop target changes the
    // props of the columns concerned and leaves those of the others as they were.
    const own = (child: string | null) => (child !== null && pathParent(child) === path ? child : undefined)
    const isActive = path === trail.active
    const ownFolder = index.folders.get(path)
    const previous = trail.paths[at - 1] ?? props.folder
    // A note is only asked for while the index has no children for the folder. If there is none,
    // the column is drawn, with its spinner while loading.
    const note = index.children.has(path) ? undefined : props.renderUnreadable(path, 'whole')
    return (
      <div
        className={cn(
          'relative flex min-h-0 shrink-0 flex-col border-e border-border',
          isBeside ? 'w-full border-e-0' : 'w-(--file-column)',
        )}
        key={path || '(root)'}
      >
        {isBeside && at > 0 && (
          <BesideBackRow
            name={index.folders.get(previous)?.name ?? props.rootTitle}
            onBack={() => (ownFolder ? props.onSelect(ownFolder) : props.onWalk(previous, null, true))}
          />
        )}
        {note ? (
          <div className="min-h-0 flex-1 overflow-y-auto p-3 text-sm text-pretty text-muted-foreground">{note}</div>
        ) : (
          <FileSystemColumn
            draggable={props.draggable}
            dropTargetChildPath={own(props.dropTargetPath)}
            entries={childrenOf(path)}
            groupOf={props.groupOf}
            handlers={rowHandlers}
            isLoading={props.loadingFolders.has(path)}
            label={labelOfFolder({ folder: path, index, rootTitle: props.rootTitle })}
            listingViewportRef={isActive ? props.viewportRef : undefined}
            marquee={props.marquee}
            menuTargetChildPath={own(props.menuTargetPath)}
            openBesideChildPath={own(openBesidePath)}
            path={path}
            renamingChildPath={own(props.renamingPath)}
            renderNameField={own(props.renamingPath) === undefined ? undefined : props.renderNameField}
            reveals={reveals}
            rowElements={props.rowElements}
            selection={isActive ? selection : NONE}
            tabStopChildPath={own(props.tabStopPath)}
            trailChildPath={trail.paths[at + 1]}
          />
        )}
        {!isBeside && (
          <ColumnEdge
            aria-label="Width of the columns"
            aria-valuemax={WIDEST_PX}
            aria-valuemin={NARROWEST_PX}
            aria-valuenow={Math.round(width)}
            draw={draw}
            dragRef={dragRef}
            keep={keep}
            measure={() => ({ narrowest: NARROWEST_PX, widest: WIDEST_PX, width })}
            side="right"
          />
        )}
      </div>
    )
  }

  // The place is looked up in the full trail even if one column is shown, as the back row needs
  // the folder before it. Going back selects the column's own folder, which makes its parent the
  // active column.
  const listed = isBeside ? [trail.active] : trail.paths
  const previewed = !isBeside && trail.isStanding && selection.size <= 1 && selectedEntry?.kind === 'file' ? selectedEntry : undefined
  return (
    <div
      className="flex size-full overflow-x-auto overflow-y-hidden"
      onPointerLeave={resting.leave}
      onPointerOver={resting.over}
      ref={sideways}
      style={{ '--file-column': `${width}px` } as CSSProperties}
    >
      {listed.map((path) => drawColumn(path, trail.paths.indexOf(path)))}
      {previewed && <PreviewColumn entry={previewed} props={props} />}
    </div>
  )
}

/** The last column, with a large preview of the selected entry and information about it. */
const PreviewColumn = ({ entry, props }: { entry: ListingEntry; props: ListingViewProps }) => (
  <section
    aria-label={`About ${entry.name}`}
    className="flex min-w-64 flex-1 flex-col items-center gap-3 overflow-y-auto p-4 *:w-full *:max-w-80"
  >
    <div className="flex min-h-40 max-w-none! flex-1 items-center justify-center overflow-hidden p-1 [container-type:size]">
      {props.renderStage(entry) ?? <FileSystemGalleryStage file={entry} />}
    </div>
    <div>
      <h2 className="text-base font-medium wrap-anywhere">{shownName(entry)}</h2>
      <p className="text-xs text-muted-foreground">{entryKindLabel(entry)}</p>
    </div>
    <FileSystemInformation entry={entry} index={props.index} />
  </section>
)

/** Restores the horizontal scroll position of a known trail of columns. A new trail starts at its last column. */
function useSidewaysScroll(trail: string, isOn: boolean) {
  const ref = useRef<HTMLDivElement>(null)
  const offsets = useRef(new Map<string, number>())
  useLayoutEffect(() => {
    const element = ref.current
    if (!element || !isOn) return undefined
    // The browser limits scrollLeft to its largest value, so scrollWidth means the far end: 1200
    // px of content in an 800 px view stops at 400.
    element.scrollLeft = offsets.current.get(trail) ?? element.scrollWidth
    const keep = () => void offsets.current.set(trail, element.scrollLeft)
    keep()
    element.addEventListener('scroll', keep, { passive: true })
    return () => element.removeEventListener('scroll', keep)
  }, [isOn, trail])
  return ref
}

/** All columns have the same width. While an edge is dragged the width is only shown, and saved once it is released. */
function useColumnWidth({ columnWidth, onColumnWidthChange }: ListingViewProps) {
  const dragRef = useRef<EdgeDrag>(undefined)
  const [drawn, setDrawn] = useState<number>()
  // Holds the last drawn width, so that keep doesn't depend on the render it was created in.
  const last = useRef(columnWidth)
  return {
    dragRef,
    width: drawn ?? columnWidth,
    draw: (width: number) => {
      last.current = width
      setDrawn(width)
    },
    keep: () => {
      // The width falls back to the prop here, so the caller has to pass the new one back in.
      setDrawn(undefined)
      onColumnWidthChange(last.current)
    },
  }
}

/**
 * Calls onRest once the pointer has stayed on a folder's row for REST_MS. Going to another row or
 * leaving the view cancels the wait.
 */
function useRestingFolder(onRest: (path: string) => void) {
  const resting = useRef<{ path?: string; timer?: ReturnType<typeof setTimeout> }>({})
  const rest = (path: string | undefined) => {
    // Moving between the icon and the name of one row must not restart the timer.
    if (resting.current.path === path) return
    clearTimeout(resting.current.timer)
    // Only paths that end in a slash, the folders, get a timer. For a file the path is just
    // remembered.
    resting.current = { path, ...(path?.endsWith('/') && { timer: setTimeout(() => onRest(path), REST_MS) }) }
  }
  useEffect(() => () => clearTimeout(resting.current.timer), [])
  return {
    over: ({ target }: PointerEvent) =>
      rest(target instanceof Element ? target.closest<HTMLElement>('[data-file-system-item]')?.dataset.fileSystemItem : undefined),
    leave: () => rest(undefined),
  }
}
