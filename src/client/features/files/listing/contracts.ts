import type { ComponentType, PointerEvent, MouseEvent, ReactNode, RefObject } from 'react'
import type { RowElements } from './hooks/row-elements.ts'
import type { Direction } from '../../../common/files/listing/listing-commands.ts'
import type { FileSystemEntry, FileSystemIndex, FileSystemItem } from '../../../common/files/listing/listing-index.ts'
import type { FileSystemGroup, FileSystemGrouping, FileSystemSort, SortKey } from '../../../common/files/listing/sorting.ts'

// What the listing, its host and its five views agree on. The listing holds the selection, opens folders, renames and handles every key. A
// view renders rows, reports pointer actions on them, and says where an arrow key leads. Paths are relative to the listing's root, whose
// own path is "". A folder's path ends with a slash.
//
// Views mark their elements with attributes: `data-file-system-item` on a row, with its path; `data-file-system-name` on the name under an
// icon; `data-file-system-name-text` and `data-file-system-glyph` on a table's name and icon; `data-file-system-folder` on a column, with
// its folder.

export type ListingItem = FileSystemItem & {
  /** The URL of a file's content. */
  url?: string
  /** The icon of a folder that has its own. */
  glyphSrc?: string
  previewImageUrl?: string
  /** The preview is a program's icon, not a picture of the file's content. */
  previewIsIcon?: boolean
  previewAspectRatio?: number
  /** The name without an extension that the system hides. */
  displayName?: string
  hidden?: boolean
}
export type ListingEntry = FileSystemEntry<ListingItem>
export type ListingIndex = FileSystemIndex<ListingItem>

export type ListingView = 'icons' | 'list' | 'table' | 'columns' | 'gallery'
export type ListingColumn = Exclude<SortKey, 'name'>
export type HeaderLayout = 'minimal' | 'compact' | 'full'

/** What the host passes to a listing. Everything that changes a file is up to the host. */
export type FileSystemProps = {
  /** The entries of every folder that was read, in any order. */
  items: readonly ListingItem[]
  /** The name of the listing's root. */
  rootTitle: string
  /** The current folder, if the host controls it. */
  path?: string
  /** The host increases this each time it navigates. The listing then selects the row `select`. */
  arrivals?: number
  select?: string | null
  /** The scroll position of each folder, for a host that mounts the listing again. */
  scrollOffsets?: Map<string, number>
  /** The current folder hasn't been read yet, or only its beginning. */
  isLoading?: boolean
  className?: string

  view?: ListingView
  sort?: FileSystemSort
  /** Null if the listing has no groups. */
  group?: FileSystemGrouping | null
  showsHiddenFiles?: boolean
  listColumns?: readonly ListingColumn[]
  listColumnWidths?: Readonly<Partial<Record<SortKey, number>>>
  columnWidth?: number
  search?: string
  /**
   * Set if `items` also gets what the search finds in folders that aren't open. The table then shows what was found, since only its rows
   * say where they are. `isLooking` says that more may come, and `hasMore` that there is too much to list.
   */
  finding?: { hasMore: boolean; isLooking: boolean } | undefined

  /** The file that the host shows beside the listing. While there is one, a single click opens a folder. */
  openBesidePath?: string | null
  /** Whether that file is a picture. Then a right click also shows what it selects, so that Delete means what the person sees. */
  isPictureBeside?: boolean
  /** The row whose menu is open. */
  menuTargetPath?: string | null
  /** The folder that would receive the current drag. */
  dropTargetPath?: string | null
  /** Set if the current folder is listed only in part. */
  partialFolder?: { total: number; action: ListingAction }
  emptyState?: { title: string; description: string }

  /** Reads a page of a folder. Its items may also arrive through `items`. */
  loadChildren?: (input: { path: string; cursor?: string }) => Promise<{ items: readonly ListingItem[]; next?: string }>
  prefetchChildren?: (path: string) => void
  /** The note in place of a folder that can't be read. */
  renderUnreadable?: (path: string, place: 'inline' | 'whole') => ReactNode
  /** Renders the large preview in the last column. */
  renderStage?: (entry: ListingEntry) => ReactNode
  /** Renders the controls of the listing. The host may place them anywhere in the window. */
  renderHeader?: (header: ListingHeader) => ReactNode
  /** An entry's path on this computer. Rows without one can't be dragged. */
  hostPathOfItem?: (entry: ListingEntry) => string | undefined

  /** With `isFollowed`, the same things are selected as before, but another program has renamed them. */
  onSelectionChange?: (lead: ListingEntry | undefined, selected: readonly ListingEntry[], isFollowed: boolean) => void
  /** Called when the person has gone to the selected rows, by a click as the button comes up or by a key that may be held down. */
  onChosen?: (paths: readonly string[], isHeld: boolean) => void
  onWalk?: (path: string, select: string | null) => void
  onPathChange?: (path: string) => void
  /** Called when another program has renamed the current folder, or one around it, and has given its name to another folder. */
  onFolderRenamed?: (from: string, to: string) => void
  onLeaveRoot?: () => void
  onViewChange?: (view: ListingView) => void
  onSortChange?: (sort: FileSystemSort) => void
  onGroupChange?: (group: FileSystemGrouping | null) => void
  onListColumnsChange?: (columns: readonly ListingColumn[]) => void
  onListColumnWidthsChange?: (widths: Readonly<Partial<Record<SortKey, number>>>) => void
  onColumnWidthChange?: (width: number) => void
  onShowHiddenFilesChange?: (shows: boolean) => void
  onSearchChange?: (search: string) => void
  onOpenFolderChange?: (path: string, isOpen: boolean) => void

  onFileOpen?: (entry: ListingEntry) => void
  onOpenSeveral?: (entries: readonly ListingEntry[]) => void
  /** Returns the row's new path. Without it, nothing can be renamed. If it rejects, the name field opens again. */
  onRenameCommit?: (entry: ListingEntry, name: string) => Promise<string>
  onItemContextMenu?: (entry: ListingEntry, event: MouseEvent) => void
  onCopy?: (entries: readonly ListingEntry[]) => void
  onCut?: (entries: readonly ListingEntry[]) => void
  onCopyPath?: (entries: readonly ListingEntry[]) => void
  onDuplicate?: (entries: readonly ListingEntry[]) => void
  onTrash?: (entries: readonly ListingEntry[]) => void
  onMoveHere?: () => void
  onNewFolder?: () => void
  /** `element` returns the row's current element, from which the panel grows. */
  onQuickLook?: (entry: ListingEntry, element: () => Element | null) => void
  /** Called when the selection moves while Quick Look is open. */
  onQuickLookFollow?: (entry: ListingEntry, element: () => Element | null) => void
  quickLookOpen?: boolean
}

export type ListingAction = { label: string; onPress: () => void }

/** What the host can do with a listing through its `ref`. */
export type FileSystemHandle = {
  /** Opens the name field of a row, as soon as the row is listed. */
  rename: (path: string) => void
  /** The row to select after these rows are gone. Call it before they are removed. */
  rowAfter: (paths: readonly string[]) => string | null
  select: (paths: readonly string[]) => void
  /** The selected rows that are visible. A search or a collapsed folder can hide some. */
  selectedInSight: () => readonly ListingEntry[]
  /** Focuses the leading row, or the listing if there is none. */
  focus: () => void
  /** The folder that receives a new folder or a paste. In columns, the one that contains the selection. */
  folderOnScreen: () => string
}

export type ListingHeader = {
  layout: HeaderLayout
  view: ListingView
  setView: (view: ListingView) => void
  sort: FileSystemSort
  /** Works like a click on a column's header: a second call reverses the order. */
  sortBy: (key: SortKey) => void
  group: FileSystemGrouping | null
  setGroup: (group: FileSystemGrouping | null) => void
  showsHiddenFiles: boolean
  setShowsHiddenFiles: (shows: boolean) => void
  /** The search field, or the button that opens it. */
  search: ReactNode
  isSearchOpen: boolean
}

/** Where an arrow leads: to an entry, extending over `order` while Shift is held (null: alone in any case); true for a press that is
 * taken without a move; false for one that is not the view's. */
type ListingMove = { entry: ListingEntry; order: readonly ListingEntry[] | null } | boolean

/** What the current view tells the listing for handling keys. The view publishes it with `useListingNav` on every render. */
export type ListingNav = {
  /** In the order on screen, including rows that are scrolled out of view. */
  rows: readonly ListingEntry[]
  move: (direction: Direction) => ListingMove
  /** Scrolls as little as needed to show a row. The listing then focuses it. */
  reveal: (path: string) => void
  /**
   * The top of a row in pixels within the element that `viewportRef` scrolls, by its index in `rows`. With it, the visible rows stay in
   * place while others come and go.
   */
  topOf?: (index: number) => number
  /** Called when a folder's path has changed. */
  renamed?: (from: string, to: string) => void
}

/** `orderOf` returns the rows among which a Shift-click extends the selection. */
export type RowGestures = {
  press: (entry: ListingEntry, event: PointerEvent, orderOf: () => readonly ListingEntry[]) => void
  click: (entry: ListingEntry, event: MouseEvent, orderOf: () => readonly ListingEntry[]) => void
  /** Ends the gesture. The view itself opens the entry. */
  doubleClick: () => void
}

/** In pixels within the element that scrolls with the rows. */
export type Box = { left: number; top: number; right: number; bottom: number }

/** Selecting by dragging a box over the rows. The listing draws the box, scrolls at the edges and selects the rows that it touches. */
export type MarqueeDrag = {
  /**
   * Call this when the pointer is pressed on empty space, including the empty part of a row. `viewport` is the scrolling element, and
   * `content` the positioned element that scrolls in it. `touched` returns the paths that a box touches, including rows that aren't
   * rendered.
   */
  press: (event: PointerEvent, area: { content: HTMLElement; viewport: HTMLElement; touched: (box: Box) => readonly string[] }) => void
}

/** The props of every view. `entries` and `childrenOf` are already sorted, grouped, searched and without hidden files. */
export type ListingViewProps = {
  /** The current folder. */
  folder: string
  entries: readonly ListingEntry[]
  childrenOf: (folder: string) => readonly ListingEntry[]
  index: ListingIndex
  rootTitle: string

  selection: ReadonlySet<string>
  selectedPath: string | null
  selectedEntry: ListingEntry | undefined
  /** The only row that Tab reaches. */
  tabStopPath: string | null
  menuTargetPath: string | null
  dropTargetPath: string | null
  openBesidePath: string | null
  /** The row that shows `renderNameField` instead of its name. */
  renamingPath: string | null
  renderNameField: (className?: string) => ReactNode

  /** Applies to every row except the one being renamed, whose text couldn't be selected otherwise. */
  draggable: boolean
  rowGestures: RowGestures
  marquee: MarqueeDrag
  onOpen: (entry: ListingEntry) => void
  /** Selects only this entry, or nothing. */
  onSelect: (entry: ListingEntry | null) => void
  onSelectPaths: (paths: readonly string[]) => void
  onItemContextMenu: (entry: ListingEntry, event: MouseEvent) => void

  /** Each row must set `ref={rowElements.refOf(path)}` on its focusable element. */
  rowElements: RowElements
  /** Belongs on the element that scrolls the rows vertically. The listing remembers its scroll position. */
  viewportRef: RefObject<HTMLDivElement | null>
  navRef: RefObject<ListingNav | null>

  grouping: FileSystemGrouping | null
  /** Defined if there is a grouping. `entries` are then in the order of the groups. */
  groupOf?: (entry: ListingEntry) => FileSystemGroup
  sort: FileSystemSort
  /** Called when a column's header is clicked. */
  onSortKey: (key: SortKey) => void

  loadingFolders: ReadonlySet<string>
  loadChildren: (path: string) => void
  renderUnreadable: (path: string, place: 'inline' | 'whole') => ReactNode
  onOpenFolderChange: (path: string, isOpen: boolean) => void
  /** The folders that the table has expanded. They stay while a search takes its place. */
  openFolders: ReadonlySet<string>
  setOpenFolders: (paths: ReadonlySet<string>) => void
  /** Set during a search, when the table also shows what was found inside folders. */
  revealsAll: boolean

  headerLayout: HeaderLayout
  listColumns: readonly ListingColumn[]
  listColumnWidths: Readonly<Partial<Record<SortKey, number>>>
  onListColumnsChange: (columns: readonly ListingColumn[]) => void
  onListColumnWidthsChange: (widths: Readonly<Partial<Record<SortKey, number>>>) => void

  /** The folder of the first column. */
  columnsFrom: string
  columnWidth: number
  onColumnWidthChange: (width: number) => void
  /** Opens a folder. With `keepsColumns`, the first column stays the same. */
  onWalk: (path: string, select: string | null, keepsColumns?: boolean) => void
  /** Called when the pointer rests on a folder, so that it can be loaded ahead. */
  onFolderHover: (path: string) => void
  renderStage: (entry: ListingEntry) => ReactNode

  /** The gallery's previews, which stay mounted while their containers come and go. */
  stage: {
    paths: readonly string[]
    /** Call this for the file that is now shown large. Its preview then stays mounted. */
    show: (path: string) => void
    /** Returns the `ref` for the element that should contain a file's preview. */
    hostRef: (path: string) => (element: HTMLElement | null) => void
  }
}

/** The type of `LISTING_VIEWS` in `views/listing-views.ts`. `stage` is the gallery's large preview of a file. */
export type ListingViews = Record<ListingView, ComponentType<ListingViewProps>> & { stage: ComponentType<{ file: ListingEntry }> }
