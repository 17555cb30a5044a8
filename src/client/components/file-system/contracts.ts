import type { ComponentType, PointerEvent, MouseEvent, ReactNode, RefObject } from 'react'
import type { RowElements } from './hooks/row-elements.ts'
import type { Direction } from './model/listing-commands.ts'
import type { FileSystemEntry, FileSystemIndex, FileSystemItem } from './model/listing-index.ts'
import type { FileSystemGroup, FileSystemGrouping, FileSystemSort, SortKey } from './model/sorting.ts'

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
  /** The entries of every folder that has been read, in any order. */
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
  /** The width of a column in the columns view. */
  columnWidth?: number
  search?: string

  /** The file that the host shows beside the listing. While there is one, a single click opens a folder. */
  openBesidePath?: string | null
  /** The row whose context menu is open. */
  menuTargetPath?: string | null
  /** The folder that would receive the current drag. */
  dropTargetPath?: string | null
  /** Set if the current folder is listed only in part. */
  partialFolder?: { total: number; action: ListingAction }
  emptyState?: { title: string; description: string }

  /** Reads a page of a folder. Its items may also arrive through `items`. */
  loadChildren?: (input: { path: string; cursor?: string }) => Promise<{ items: readonly ListingItem[]; next?: string }>
  prefetchChildren?: (path: string) => void
  /** Renders a note in place of a folder that can't be read. */
  renderUnreadable?: (path: string, place: 'inline' | 'whole') => ReactNode
  /** Renders the large preview in the last column. */
  renderStage?: (entry: ListingEntry) => ReactNode
  /** Renders the controls of the listing. The host may place them anywhere in the window. */
  renderHeader?: (header: ListingHeader) => ReactNode
  /** An entry's path on this computer. Rows without one can't be dragged. */
  hostPathOfItem?: (entry: ListingEntry) => string | undefined

  onSelectionChange?: (lead: ListingEntry | undefined, selected: readonly ListingEntry[]) => void
  onWalk?: (path: string, select: string | null) => void
  onPathChange?: (path: string) => void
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
  /** Without it, nothing can be renamed. If it rejects, the name field opens again. */
  onRenameCommit?: (entry: ListingEntry, name: string) => Promise<void>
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
  /** Called for an arrow key that leads to no row while a file is open beside the listing. Returns whether the key was handled. */
  onArrowBesideFile?: (direction: Direction) => boolean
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
  /** The folder in which a new folder or a paste belongs: in columns, the one that the selection stands in. */
  folderOnScreen: () => string
}

export type ListingHeader = {
  layout: HeaderLayout
  view: ListingView
  setView: (view: ListingView) => void
  sort: FileSystemSort
  /** As a press on a column's head: again for the other way round. */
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

/** What the view on screen answers for the keyboard, published with `useListingNav` on every drawing. */
export type ListingNav = {
  /** As they are drawn, also those that are scrolled away. */
  rows: readonly ListingEntry[]
  move: (direction: Direction) => ListingMove
  /** Scrolls as little as brings a row into view. The listing then puts the keyboard on it. */
  reveal: (path: string) => void
  /**
   * Where a row begins, in pixels of what `viewportRef` scrolls, by its place in `rows`. With it, what is on screen keeps its place
   * while other rows come and go.
   */
  topOf?: (index: number) => number
  /** A folder has another path. */
  renamed?: (from: string, to: string) => void
}

/** `orderOf` answers the rows among which a Shift-click extends. */
export type RowGestures = {
  press: (entry: ListingEntry, event: PointerEvent, orderOf: () => readonly ListingEntry[]) => void
  click: (entry: ListingEntry, event: MouseEvent, orderOf: () => readonly ListingEntry[]) => void
  /** The view then opens the entry. */
  doubleClick: () => void
}

/** In pixels of the element that scrolls with the rows. */
export type Box = { left: number; top: number; right: number; bottom: number }

/** A box dragged over the rows. The listing draws it, scrolls at the edges and selects what it touches. */
export type MarqueeDrag = {
  /**
   * For a pointer press on empty space, or on the empty part of a row. `content` scrolls with the rows and is positioned; `viewport`
   * scrolls. `touched` answers the paths that a box meets, also of rows that are not drawn.
   */
  press: (event: PointerEvent, area: { content: HTMLElement; viewport: HTMLElement; touched: (box: Box) => readonly string[] }) => void
}

/** What every view is given. `entries` and `childrenOf` are as the person wants them: sorted, grouped, searched, without hidden ones. */
export type ListingViewProps = {
  /** The folder on screen. */
  folder: string
  entries: readonly ListingEntry[]
  childrenOf: (folder: string) => readonly ListingEntry[]
  index: ListingIndex
  rootTitle: string

  selection: ReadonlySet<string>
  selectedPath: string | null
  selectedEntry: ListingEntry | undefined
  /** The one row that the Tab key reaches. */
  tabStopPath: string | null
  menuTargetPath: string | null
  dropTargetPath: string | null
  openBesidePath: string | null
  /** The row in whose name's place `renderNameField` stands. */
  renamingPath: string | null
  renderNameField: (className?: string) => ReactNode

  /** For the rows, but not for the one whose name is edited: its text could not be selected. */
  draggable: boolean
  rowGestures: RowGestures
  marquee: MarqueeDrag
  onOpen: (entry: ListingEntry) => void
  /** This entry alone, or nothing. */
  onSelect: (entry: ListingEntry | null) => void
  onSelectPaths: (paths: readonly string[]) => void
  onItemContextMenu: (entry: ListingEntry, event: MouseEvent) => void

  /** Each row takes `ref={rowElements.refOf(path)}`, on the element that gets the keyboard. */
  rowElements: RowElements
  /** For the element that scrolls the rows up and down; the listing keeps its offset. */
  viewportRef: RefObject<HTMLDivElement | null>
  navRef: RefObject<ListingNav | null>

  grouping: FileSystemGrouping | null
  /** Present with a grouping. `entries` stand in the order of the groups. */
  groupOf?: (entry: ListingEntry) => FileSystemGroup
  sort: FileSystemSort
  /** A press on a column's head. */
  onSortKey: (key: SortKey) => void

  loadingFolders: ReadonlySet<string>
  loadChildren: (path: string) => void
  renderUnreadable: (path: string, place: 'inline' | 'whole') => ReactNode
  onOpenFolderChange: (path: string, isOpen: boolean) => void
  /** A search runs: the table shows what it found inside folders too. */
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
  /** Walks into a folder; `keepsColumns` leaves the first column where it is. */
  onWalk: (path: string, select: string | null, keepsColumns?: boolean) => void
  /** The pointer rests on a folder, which may be read ahead. */
  onFolderHover: (path: string) => void
  renderStage: (entry: ListingEntry) => ReactNode

  /** The gallery's previews, which stay alive while their hosts come and go. */
  stage: {
    paths: readonly string[]
    /** Keeps a file's preview; for the file that comes on stage. */
    show: (path: string) => void
    /** A `ref` for the element in which a file's preview stands. */
    hostRef: (path: string) => (element: HTMLElement | null) => void
  }
}

/** The views as `views/listing-views.ts` brings them together in `LISTING_VIEWS`; `stage` is the gallery's large preview of a file. */
export type ListingViews = Record<ListingView, ComponentType<ListingViewProps>> & { stage: ComponentType<{ file: ListingEntry }> }
