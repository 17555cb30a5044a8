/*
 * Draws the current folder and ties together the parts that handle its input. One Listing object
 * per mount holds the state; gestures, keys, marquee, renaming and look controls are built on it
 * and change it, and a change draws the component again. Each render merges that state with the
 * host's props, where a given prop wins, then indexes the items, derives the visible entries and
 * passes them to the chosen view. After each commit a layout effect hands the result back to the
 * Listing, so that its handlers work with what is on screen.
 */
import {
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type ComponentType,
  type Ref,
} from 'react'
import { useFileDragArea } from '../../../common/files/drag/file-drag.ts'
import { useFindTarget } from '../../../kit/find/find-target.ts'
import { getFileType } from '../../../common/file-visuals/file-kinds.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { preloadPicture } from '../../../common/file-visuals/preload-picture.ts'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import type { FileSystemHandle, FileSystemProps, ListingEntry, ListingHeader, ListingView, ListingViewProps } from './contracts.ts'
import { useFocusWhenDrawn } from './hooks/use-focus-when-drawn.ts'
import { usePacedItems } from './hooks/use-paced-items.ts'
import { useSettledValue } from './hooks/use-settled-value.ts'
import { createGestures } from './input/gestures.ts'
import { createListingKeys } from './input/listing-keys.ts'
import { createLookControls } from './input/look-controls.ts'
import { createMarquee } from './input/marquee.ts'
import { createRenaming, type Renaming } from './input/renaming.ts'
import { Listing } from './listing.ts'
import { createListed, isSearching } from '../../../common/files/listing/listed.ts'
import { buildFileSystemIndex, normalizeFolderPath, pathName, pathParent } from '../../../common/files/listing/listing-index.ts'
import { selectedPathsOf } from '../../../common/files/listing/selection.ts'
import { BesideBackRow } from './pieces/beside-back-row.tsx'
import { FileSystemEmptyState } from './pieces/empty-state.tsx'
import { FileSystemNameField } from './pieces/name-field.tsx'
import { SearchControl } from './pieces/search-field.tsx'
import { StagePreviews } from './pieces/stage-previews.tsx'
import { FileSystemStatusBar } from './pieces/status-bar.tsx'
import { LISTING_VIEWS } from './views/listing-views.ts'

/** How long a file must stay selected before the neighbouring pictures are loaded. */
const LOAD_BESIDE_AFTER_MS = 250
/**
 * Passed to the spinner as its delay, so a folder that arrives sooner shows no spinner.
 */
const SLOW_FOLDER_MS = 1000

/**
 * The listing of a file browser. It shows folders in one of five views, and handles selection, navigation, type-ahead and renaming. It
 * never reads folders or changes files itself: the host does that through the callbacks in `FileSystemProps`, and controls the listing
 * through `FileSystemHandle`.
 */
export function FileSystem({ ref, ...props }: FileSystemProps & { ref?: Ref<FileSystemHandle> }) {
  // The initializer runs for the first render only, so these objects keep their identity and start
  // from the first props. Later props reach them through `listing.drew` below.
  const [{ controls, gestures, keys, listing, marquee, renaming }] = useState(() => createInput(props))
  const state = useSyncExternalStore(listing.subscribe, listing.getState)
  const { columnsFrom, edited, layout, loaded, loading, look, previews, rename, selection } = state

  // With a `path` prop the host decides the folder, and the folder in the state is ignored. An
  // empty string is such a path too: it stands for the root, so the test is for undefined and not
  // for a falsy value.
  const folder = props.path === undefined ? state.folder : normalizeFolderPath(props.path)
  const text = props.search ?? state.search.text
  // While the host has a `finding` and the search text isn't blank, results are drawn as a table,
  // whichever view is chosen. The header still gets the chosen view, so clearing the text brings
  // it back.
  const view = props.finding && text.trim() ? 'table' : (props.view ?? look.view)
  const sort = props.sort ?? look.sort
  // Null from the host is an answer of its own here. With `??`, as in the lines around it, null
  // would fall through to the stored grouping.
  const group = props.group === undefined ? look.group : props.group
  const showsHidden = props.showsHiddenFiles ?? look.showsHidden
  const { kinds } = state.search
  const { openBesidePath = null, quickLookOpen = false } = props

  const items = usePacedItems(props.items, folder)
  // Children loaded later are kept apart from the host's items and joined here. The memo depends
  // on both arrays by identity, so a host that passes a new array on every render can cause the
  // index to be built again each time.
  const index = useMemo(() => buildFileSystemIndex(loaded.length ? [...items, ...loaded] : items), [items, loaded])
  const { lead } = selection
  // Only the columns view keeps the selected row during a search.
  const keeps = view === 'columns' ? lead : null
  // The edited entry is held during the editing phase, but no longer once saving begins. `entryAt`
  // falls back to it, so the row being renamed can still be found if the index no longer has its
  // path.
  const held = rename.phase === 'editing' ? edited : undefined
  const listed = useMemo(
    () => createListed(index, { edited, group, held, keeps, looksInside: view === 'table', search: { kinds, text }, showsHidden, sort }),
    [edited, group, held, index, keeps, kinds, showsHidden, sort, text, view],
  )
  const entries = listed.childrenOf(folder)
  const searches = isSearching({ kinds, text })
  // A search that was there before the listing, as after a look at another screen, is always to be seen.
  const isSearchOpen = state.isSearchOpen || text !== ''

  const entryAt = (path: string | null) =>
    path === null ? undefined : (index.files.get(path) ?? index.folders.get(path) ?? (held?.path === path ? held : undefined))
  const leadEntry = entryAt(lead)
  const selected = useMemo(() => new Set(selectedPathsOf(selection)), [selection])
  // Exactly one row can be reached with Tab. The lead qualifies if it is still listed under its
  // parent; after a filter has removed it, the first entry takes over, and an empty folder has
  // none.
  const tabStop = leadEntry && listed.childrenOf(leadEntry.parentPath).includes(leadEntry) ? lead : (entries[0]?.path ?? null)

  const focusRow = useFocusWhenDrawn(listing.rowElements, { enabled: !quickLookOpen, preventScroll: true })
  // Has no dependency list on purpose: handlers read folder, index, sort and props from the
  // Listing, and skipping a commit would leave them with old values. The Listing is updated first,
  // so `renaming.drew` already meets the new drawing.
  useLayoutEffect(() => {
    listing.drew({ props, folder, view, columnsFrom, index, showsHidden, sort, isHeading: listed.isHeading, focusRow })
    renaming.drew()
  })
  // Declared after the effect above and therefore run after it, when the index that has just
  // changed is known to the Listing.
  useLayoutEffect(() => renaming.listed(), [index, renaming])
  useEffect(() => {
    // The two `follow` calls start their work at once and return the function that ends it; the
    // three `stop` functions are just collected. As all dependencies keep their identity, this
    // runs on mount and the cleanup on unmount.
    const ends = [listing.followRows(), listing.followSize(), gestures.stop, marquee.stop, renaming.stop]
    return () => {
      for (const end of ends) end()
    }
  }, [gestures, listing, marquee, renaming])
  useEffect(() => {
    // The root's own key handler hears keys pressed inside the listing. While Quick Look is open
    // the keyboard may be elsewhere, so keys are taken from the whole window, and row focusing is
    // switched off above.
    if (!quickLookOpen) return undefined
    window.addEventListener('keydown', keys.onLookKey)
    return () => window.removeEventListener('keydown', keys.onLookKey)
  }, [keys, quickLookOpen])
  useImperativeHandle(ref, () => handleOf(listing, renaming), [listing, renaming])
  useLoadBeside(listing, leadEntry)
  const searchField = useRef<HTMLInputElement>(null)
  // The search field is part of the header, so without `renderHeader` there is nothing that a find
  // command could open.
  useFindTarget({
    anchor: listing.root,
    enabled: props.renderHeader !== undefined,
    openFind() {
      // If the field isn't mounted yet, the ref is null and the two calls below do nothing. The
      // request then still reaches the search control through `isAskedFor`.
      controls.setSearchOpen(true)
      // If it was open already, the next words take the place of the last.
      searchField.current?.focus()
      searchField.current?.select()
    },
  })

  const { hostPathOfItem } = props
  const drag = useFileDragArea(
    hostPathOfItem &&
      (({ target }) => {
        const row = target instanceof Element ? target.closest<HTMLElement>('[data-file-system-item]') : null
        const entry = listing.entryAt(row?.dataset.fileSystemItem ?? null)
        const dragged = entry ? listing.draggedWith(entry) : []
        // An entry for which the host gives no path is left out. If two files and a folder are
        // dragged and one file has no path, the first remaining path becomes `hostPath`, the
        // second goes into `others`, and `folders` repeats the folder's path. With no path left,
        // the result is undefined.
        const pathsOf = (entries: readonly ListingEntry[]) => entries.flatMap((one) => hostPathOfItem(one) ?? [])
        const [hostPath, ...others] = pathsOf(dragged)
        return hostPath ? { hostPath, others, folders: pathsOf(dragged.filter(({ kind }) => kind === 'folder')) } : undefined
      }),
  )

  // Expanded folders belong to one current folder.
  const [unfolded, setUnfolded] = useState({ folder, paths: NO_FOLDERS })
  // Saving counts as well, so the name field stays in place, read-only, until the rename is
  // settled.
  const isEditing = rename.phase === 'editing' || rename.phase === 'saving'
  const viewProps: ListingViewProps = {
    folder,
    entries,
    childrenOf: listed.childrenOf,
    index,
    rootTitle: props.rootTitle,
    selection: selected,
    selectedPath: lead,
    selectedEntry: leadEntry,
    tabStopPath: tabStop,
    menuTargetPath: props.menuTargetPath ?? null,
    dropTargetPath: props.dropTargetPath ?? null,
    openBesidePath,
    renamingPath: isEditing ? rename.path : null,
    // The key contains the attempt, so a further attempt at the same path mounts a fresh field,
    // which starts from the draft and caret that `renaming` kept.
    renderNameField: (className) =>
      isEditing && (
        <FileSystemNameField
          key={`${rename.path}:${rename.attempt}`}
          caret={renaming.caret()}
          className={className}
          draft={renaming.draft()}
          inputRef={renaming.input}
          readOnly={rename.phase === 'saving'}
          onAccept={renaming.accept}
          onCancel={renaming.cancel}
          onInput={renaming.onInput}
        />
      ),
    draggable: drag.draggable,
    rowGestures: gestures,
    marquee,
    onOpen: listing.open,
    onSelect: listing.selectEntry,
    onSelectPaths: listing.selectPaths,
    onItemContextMenu: listing.openMenu,
    rowElements: listing.rowElements,
    viewportRef: listing.viewport,
    navRef: listing.nav,
    grouping: group,
    ...(listed.groupOf && { groupOf: listed.groupOf }),
    sort,
    onSortKey: controls.sortBy,
    loadingFolders: loading,
    loadChildren: listing.loadChildren,
    renderUnreadable: props.renderUnreadable ?? nothing,
    onOpenFolderChange: props.onOpenFolderChange ?? nothing,
    openFolders: unfolded.folder === folder ? unfolded.paths : NO_FOLDERS,
    setOpenFolders: (paths) => setUnfolded({ folder, paths }),
    revealsAll: searches,
    headerLayout: layout,
    listColumns: props.listColumns ?? look.listColumns,
    listColumnWidths: props.listColumnWidths ?? look.listColumnWidths,
    onListColumnsChange: controls.setListColumns,
    onListColumnWidthsChange: controls.setListColumnWidths,
    columnsFrom,
    columnWidth: props.columnWidth ?? look.columnWidth,
    onColumnWidthChange: controls.setColumnWidth,
    onWalk: listing.walk,
    onFolderHover: props.prefetchChildren ?? nothing,
    renderStage: props.renderStage ?? nothing,
    stage: { paths: previews.paths, show: listing.showInStage, hostRef: listing.stageElements.hostRef },
  }

  const header: ListingHeader = {
    layout,
    view: props.view ?? look.view,
    setView: controls.setView,
    sort,
    sortBy: controls.sortBy,
    group,
    setGroup: controls.setGroup,
    showsHiddenFiles: showsHidden,
    setShowsHiddenFiles: controls.setShowsHidden,
    isSearchOpen,
    search: (
      <SearchControl
        folder={folder ? pathName(folder) : props.rootTitle}
        field={searchField}
        isAskedFor={state.isSearchOpen}
        isExpanded={isSearchOpen}
        kinds={kinds}
        value={text}
        onDown={controls.goToFound}
        onExpandedChange={controls.setSearchOpen}
        onKindsChange={controls.setKinds}
        onValueChange={controls.setSearchText}
      />
    ),
  }
  // Focus events from rows bubble up to this element in React, hence the comparison of target and
  // currentTarget. Scroll events don't bubble, so those of the inner scroll areas are caught in
  // the capture phase.
  return (
    <div
      ref={listing.root}
      aria-label={folder ? pathName(folder) : props.rootTitle}
      className={cn('flex min-h-0 min-w-0 flex-1 flex-col -outline-offset-3', props.className)}
      data-find-surface=""
      role="group"
      tabIndex={-1}
      onFocus={({ currentTarget, relatedTarget, target }) => target === currentTarget && listing.onRootFocus(relatedTarget)}
      onKeyDown={keys.onKeyDown}
      onScrollCapture={listing.nav.onScroll}
    >
      {props.renderHeader?.(header)}
      {openBesidePath !== null && folder && view !== 'columns' && (
        <BesideBackRow
          name={pathName(pathParent(folder)) || props.rootTitle}
          onBack={() => {
            // A step up to the root removes this row and with it the focused button, so the
            // keyboard is handed to the listing.
            listing.walkToParent()
            listing.focus()
          }}
        />
      )}
      <div
        data-file-system-folder={folder}
        data-file-system-listing
        className="relative flex min-h-0 min-w-0 flex-1 flex-col select-none"
        onClickCapture={drag.onClickCapture}
        onDragStart={drag.onDragStart}
        onPointerDown={drag.onPointerDown}
      >
        <ListingArea
          clearSearch={controls.clearSearch}
          found={searches ? text.trim() : null}
          props={props}
          View={LISTING_VIEWS[view]}
          view={viewProps}
          viewName={view}
        />
        <StagePreviews elements={listing.stageElements} entryAt={entryAt} paths={previews.paths} Stage={LISTING_VIEWS.stage} />
      </div>
      <ListingCount
        isLoading={props.isLoading}
        hasMore={searches && props.finding?.hasMore}
        isUnreadable={Boolean(viewProps.renderUnreadable(viewProps.folder, 'whole'))}
        listing={listing}
        partialFolder={props.partialFolder}
        selection={selected}
      />
    </div>
  )
}

/**
 * Shared by all renders, like the empty set below, so that a prop the host leaves out has the same
 * identity each time.
 */
const nothing = () => undefined
const NO_FOLDERS: ReadonlySet<string> = new Set()

/**
 * The order matters: renaming and the look controls need the Listing, and the keys need all three.
 * Passing the same Listing to each is what lets them see each other's changes.
 */
function createInput(props: FileSystemProps) {
  const listing = new Listing(props)
  const renaming = createRenaming(listing)
  const controls = createLookControls(listing)
  return {
    listing,
    renaming,
    controls,
    gestures: createGestures(listing, renaming),
    keys: createListingKeys(listing, renaming, controls),
    marquee: createMarquee(listing),
  }
}

function handleOf(listing: Listing, renaming: Renaming): FileSystemHandle {
  return {
    // The row is selected before the rename starts, so the rename begins with that path as the
    // selection.
    rename(path) {
      listing.selectPaths([path])
      renaming.start(path)
    },
    rowAfter: (paths) => listing.rowAfter(paths),
    select(paths) {
      listing.selectPaths(paths)
      const { rename, selection } = listing.getState()
      // The state is read after `selectPaths`, so this is the new lead. Focus moves to it just
      // when the listing already has the keyboard and no rename is under way; otherwise a
      // selection by the host would pull focus out of another field.
      if (selection.lead !== null && listing.hasKeyboard && rename.phase === 'idle') listing.drawn.focusRow(selection.lead)
    },
    // A function rather than a copied value: the handle is created once, and the property is read
    // at each call. `folderOnScreen` works the same way.
    selectedInSight: () => listing.selectedInSight,
    focus: listing.focus,
    folderOnScreen: () => listing.folderOnScreen,
  }
}

/** Loads the pictures after and before the selected file, because the person is likely to look at them next. */
function useLoadBeside(listing: Listing, lead: ListingEntry | undefined): void {
  // A folder or an empty selection gives undefined, which ends below as index -1 with nothing
  // loaded. Moving quickly through rows with the arrow keys doesn't load pictures for each one.
  const path = useSettledValue(lead?.kind === 'file' ? lead.path : undefined, LOAD_BESIDE_AFTER_MS)
  useEffect(() => {
    const { rows } = listing.nav
    const at = path === undefined ? -1 : rows.findIndex((row) => row.path === path)
    if (at < 0) return
    // At the first or last row one neighbour is undefined: for `at` 0, `rows[-1]` is skipped by
    // the optional chaining below.
    for (const beside of [rows[at + 1], rows[at - 1]]) {
      const isPicture = beside?.url && getFileType({ filename: beside.name, mimeType: beside.contentType }) === 'image'
      if (isPicture) preloadPicture(beside.url!)
    }
  }, [listing, path])
}

type AreaProps = {
  clearSearch: () => void
  /** The current search, or null. */
  found: string | null
  props: FileSystemProps
  View: ComponentType<ListingViewProps>
  view: ListingViewProps
  viewName: ListingView
}

/** The current folder, or the reason why it shows nothing. */
function ListingArea({ clearSearch, found, props, View, view, viewName }: AreaProps) {
  const { entries, folder, loadingFolders } = view
  const { emptyState, isLoading } = props
  const unreadable = view.renderUnreadable(folder, 'whole')
  // Waiting matters just while there is nothing to show: a folder that already has entries keeps
  // them on screen during a reload.
  const isAwaited = !entries.length && (isLoading || (found !== null && props.finding?.isLooking) || loadingFolders.has(folder))
  // In the columns view, the folder's own column shows that.
  const hasColumn = viewName === 'columns' && folder !== view.columnsFrom && (isAwaited || Boolean(unreadable))
  // Comes before the checks for emptiness, so a folder that can't be read is not reported as
  // empty, even if it has entries from before.
  if (unreadable && !hasColumn) return unreadable
  if (!entries.length && !hasColumn) {
    if (isAwaited) {
      return (
        <div className="grid size-full place-items-center text-muted-foreground">
          <Spinner className="size-5" delay={SLOW_FOLDER_MS} />
        </div>
      )
    }
    // The host's own empty state describes the folder, not a search, so it is left out while one
    // is active.
    if (found === null && emptyState) {
      return (
        <div className="m-auto max-w-80 p-6 text-center text-sm text-pretty">
          <p className="font-medium">{emptyState.title}</p>
          <p className="mt-1 text-muted-foreground">{emptyState.description}</p>
        </div>
      )
    }
    // Null means no search, while an empty string means a search by kind without words. Hence the
    // test for null, and the second label for the empty string.
    if (found !== null) {
      const label = found ? `Nothing in this folder matches “${found}”.` : 'Nothing in this folder is that kind.'
      return <FileSystemEmptyState action={{ label: 'Clear search', onPress: clearSearch }} label={label} />
    }
    // An empty folder in the columns view goes on to the view itself, which can still draw its
    // columns.
    if (viewName !== 'columns') return <FileSystemEmptyState label="This folder is empty" />
  }
  // Table and list are mounted again for each folder, because the horizontal scroll position belongs to one folder.
  return <View key={viewName === 'table' || viewName === 'list' ? `${viewName}:${folder}` : viewName} {...view} />
}

type CountProps = Pick<FileSystemProps, 'isLoading' | 'partialFolder'> & {
  hasMore: boolean | undefined
  isUnreadable: boolean
  listing: Listing
  selection: ReadonlySet<string>
}

/** Counts the visible rows. These include folders that the view has expanded. */
function ListingCount({ hasMore, isLoading = false, isUnreadable, listing, partialFolder, selection }: CountProps) {
  // The rows come from their own store, because the view decides which folders are expanded.
  // Subscribing here lets the count follow them without a render of the whole listing.
  const rows = useSyncExternalStore(listing.nav.subscribe, () => listing.nav.rows)
  let selected = 0
  // Counts selected paths that have a row. With three selected and one of them inside a collapsed
  // folder, the bar gets 2.
  if (selection.size) for (const { path } of rows) if (selection.has(path)) selected++
  // Undefined instead of 0, so the bar isn't told that a folder is empty before its contents are
  // known. Rows that are drawn despite an unreadable folder are still counted.
  const isUnknown = isLoading || (isUnreadable && !rows.length)
  return (
    <FileSystemStatusBar count={isUnknown ? undefined : rows.length} hasMore={hasMore} partialFolder={partialFolder} selected={selected} />
  )
}
