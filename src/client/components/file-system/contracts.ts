import type { ComponentType, PointerEvent, MouseEvent, ReactNode, RefObject } from 'react'
import type { RowElements } from './hooks/row-elements.ts'
import type { Direction } from './model/listing-commands.ts'
import type { FileSystemEntry, FileSystemIndex, FileSystemItem } from './model/listing-index.ts'
import type { FileSystemGroup, FileSystemGrouping, FileSystemSort, SortKey } from './model/sorting.ts'

// What the listing, its host and its five views agree on. The listing holds the selection, walks, renames and answers every key; a
// view draws rows, tells what the pointer does to them and where an arrow leads. Paths are from the listing's root, whose own is "";
// a folder's ends with a slash.
//
// A row carries `data-file-system-item` with its path; the name under an icon `data-file-system-name`, a table's name text and glyph
// `data-file-system-name-text` and `data-file-system-glyph`; a column `data-file-system-folder` with its folder.

export type ListingItem = FileSystemItem & {
  /** Where a file's bytes are read. */
  url?: string
  /** The glyph of a folder that has one of its own. */
  glyphSrc?: string
  previewImageUrl?: string
  /** The preview is the icon of a program, not a picture of what is in the file. */
  previewIsIcon?: boolean
  previewAspectRatio?: number
  /** The name without the extension that the system hides. */
  displayName?: string
  hidden?: boolean
}
export type ListingEntry = FileSystemEntry<ListingItem>
export type ListingIndex = FileSystemIndex<ListingItem>

export type ListingView = 'icons' | 'list' | 'table' | 'columns' | 'gallery'
export type ListingColumn = Exclude<SortKey, 'name'>
export type HeaderLayout = 'minimal' | 'compact' | 'full'

/** What the host of a listing hands it. Everything that changes a file is the host's. */
export type FileSystemProps = {
  /** The entries of every folder that was read, in any order. */
  items: readonly ListingItem[]
  /** What the listing's root is called. */
  rootTitle: string
  /** The folder on screen, where the host holds it. */
  path?: string
  /** Goes up each time the host brings the person somewhere; the listing then stands on `select`. */
  arrivals?: number
  select?: string | null
  /** How far each folder was scrolled, kept by a host that draws the listing anew. */
  scrollOffsets?: Map<string, number>
  /** The folder on screen is not there yet, or only the top of it. */
  isLoading?: boolean
  className?: string

  view?: ListingView
  sort?: FileSystemSort
  /** Null for a listing without groups. */
  group?: FileSystemGrouping | null
  showsHiddenFiles?: boolean
  listColumns?: readonly ListingColumn[]
  listColumnWidths?: Readonly<Partial<Record<SortKey, number>>>
  /** The width of each column of the columns view. */
  columnWidth?: number
  search?: string

  /** The file that the host shows beside the listing. One click then walks into a folder. */
  openBesidePath?: string | null
  /** The row whose menu is open. */
  menuTargetPath?: string | null
  /** The folder into which a drag would drop. */
  dropTargetPath?: string | null
  /** The folder on screen is listed only in part. */
  partialFolder?: { total: number; action: ListingAction }
  emptyState?: { title: string; description: string }

  /** Reads a folder, page by page; its items may also arrive through `items`. */
  loadChildren?: (input: { path: string; cursor?: string }) => Promise<{ items: readonly ListingItem[]; next?: string }>
  prefetchChildren?: (path: string) => void
  /** The note in place of a folder that can't be read. */
  renderUnreadable?: (path: string, place: 'inline' | 'whole') => ReactNode
  /** The large picture of a file in the last of the columns. */
  renderStage?: (entry: ListingEntry) => ReactNode
  /** The controls over the listing; drawn by the host where it wants them, also in another place of the window. */
  renderHeader?: (header: ListingHeader) => ReactNode
  /** Where an entry lies on this computer; rows that have none can't be dragged. */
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
  /** Without it, nothing can be renamed. A rejection opens the field again. */
  onRenameCommit?: (entry: ListingEntry, name: string) => Promise<void>
  onItemContextMenu?: (entry: ListingEntry, event: MouseEvent) => void
  onCopy?: (entries: readonly ListingEntry[]) => void
  onCut?: (entries: readonly ListingEntry[]) => void
  onCopyPath?: (entries: readonly ListingEntry[]) => void
  onDuplicate?: (entries: readonly ListingEntry[]) => void
  onTrash?: (entries: readonly ListingEntry[]) => void
  onMoveHere?: () => void
  onNewFolder?: () => void
  /** `element` answers the row on screen, out of which the panel grows. */
  onQuickLook?: (entry: ListingEntry, element: () => Element | null) => void
  /** While Quick Look is open: the selection moved. */
  onQuickLookFollow?: (entry: ListingEntry, element: () => Element | null) => void
  quickLookOpen?: boolean
  /** An arrow that leads to no row, while a file is open beside the listing. Answers whether it was taken. */
  onArrowBesideFile?: (direction: Direction) => boolean
}

export type ListingAction = { label: string; onPress: () => void }

/** What the host asks of a listing through its `ref`. */
export type FileSystemHandle = {
  /** Opens the name field on a row, at once or as soon as the row is listed. */
  rename: (path: string) => void
  /** The row to select once these are gone. Ask before they go. */
  rowAfter: (paths: readonly string[]) => string | null
  select: (paths: readonly string[]) => void
  /** The selected rows that the person sees: a search or a folded folder can hide some. */
  selectedInSight: () => readonly ListingEntry[]
  /** Gives the keyboard to the row that leads, or to the listing. */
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
