import type { MouseEvent, ReactNode } from 'react'
import type { FilesWay } from '../../routes/_app/files/use-files-step.ts'
import type { InfoItem } from '../file-info/info-item.ts'
import type { Direction } from '../file-system/model/listing-commands.ts'
import type { ListingEntry, ListingItem, ListingView } from '../file-system/contracts.ts'
import type { FileSystemSort, SortKey } from '../file-system/model/sorting.ts'
import type { RowSlotElements } from '../window/row-slots.ts'

// What the page of a Files tab, the screen around it and its menus agree on. The screen chooses between a folder and an open file, the
// page shows the folder and does everything that changes files, and the menus ask it to.

export type ComputerPageProps = {
  /** As `useFilesStep` answers it. The page walks, selects and searches through it by itself. */
  way: FilesWay
  /** The places of the row above, which the toolbar fills. Without them it has a row of its own. */
  slots?: RowSlotElements
  /** Opens a file in this tab; `tree` is the folder to stand beside it. */
  onOpenFile: (entry: ListingEntry, hostPath: string, tree: string | undefined) => void
  /** The rows that are picked now, whenever others are: for the information card and for a file that follows the selection. */
  onSelectionChange?: (selected: readonly ListingEntry[], hostPathOf: FilesPage['hostPathOf']) => void
  /** Goes with every new folder on screen; nothing for one that is no folder of the computer. */
  onFolderChange?: (hostPath: string | undefined) => void

  /** The menus around the listing, as `useFilesMenus` in `menus/` makes them of a page. Always the same function. */
  useMenus: (page: FilesPage) => FilesMenus

  /** The path of the file that is open beside the page, which then is its listing alone. */
  besideFile?: string
  /** An arrow that leads to no row beside an open file. Answers whether it was taken. */
  onArrowBesideFile?: (direction: Direction) => boolean

  /** Opens the information card. */
  onInfoShow?: (items: readonly InfoItem[]) => void
  onQuickLook?: ShowInQuickLook
  onQuickLookFollow?: ShowInQuickLook
  quickLookOpen?: boolean
}

/** `element` answers the row on screen, out of which the panel grows. */
export type ShowInQuickLook = (entry: ListingEntry, hostPath: string, element: () => Element | null) => void

/** The page as its menus, its toolbar and its previews read it, made anew with every drawing. */
export type FilesPage = {
  /** "~", the path of any folder, "recents:" or "computer:". */
  root: string
  isRecents: boolean
  view: ListingView
  /** The listing path of the folder on screen. */
  current: string
  /** The same on this computer; nothing for Recents. */
  folderOnScreenPath: string | undefined
  selectedItems: readonly ListingEntry[]
  /** The one of them that leads. */
  selectedItem: ListingEntry | undefined
  /** Without selected rows that a search or a folded folder hides: nobody means those. */
  inSight: (entries: readonly ListingEntry[]) => readonly ListingEntry[]
  entryAt: (path: string) => ListingEntry | undefined
  /** Where a row lies on this computer. */
  hostPathOf: (entry: ListingEntry) => string | undefined
  /** Why one of these stays where it is, and as it is; nothing when all may change. */
  keptReasonOf: (entries: readonly ListingEntry[]) => string | undefined
  sort: FileSystemSort
  sortBy: (key: SortKey) => void
  actions: FilesActions
  /** As the screen handed them over. */
  onInfoShow?: (items: readonly InfoItem[]) => void
  onQuickLook?: (entry: ListingEntry) => void
}

/** Everything that a person does to files here. Each answers at once and tells by itself what came of it. */
export type FilesActions = {
  /** Walks into a folder, or opens a file in this tab. */
  open: (entry: ListingEntry) => void
  /** A tab for each, the first of them at the front. */
  openSeveral: (entries: readonly ListingEntry[]) => void
  /** Opens the name field on a row. */
  rename: (entry: ListingEntry) => void
  duplicate: (entries: readonly ListingEntry[]) => void
  copyFiles: (entries: readonly ListingEntry[]) => void
  cutFiles: (entries: readonly ListingEntry[]) => void
  trash: (entries: readonly ListingEntry[]) => void
  /** The paths as text; of the folder on screen without entries. */
  copyPath: (entries: readonly ListingEntry[]) => void
  /** Absent, as the next two, where nothing can be put, as in Recents. */
  newFolder?: () => void
  /** Into the folder of that row, or the one on screen. */
  paste?: (into?: ListingEntry) => void
  /** A paste that always moves; absent on systems without such a key. */
  moveHere?: (into?: ListingEntry) => void
  /** Goes to the folder that holds a row of Recents. */
  showInFolder?: (entry: ListingEntry) => void
  /** Gives the keyboard back to the listing, for a menu that closes. */
  focusBrowser: () => void
}

/**
 * What the menus make of a page. It draws `contextMenu` as the content of the menu around its listing, with the row under the pointer or
 * none, and `placeMenu` as that of a place at the side; `ask` and `overflow` end its toolbar. It draws places, their toggle
 * (`places/places-toggle.tsx`) and the rest of the toolbar by itself.
 */
export type FilesMenus = {
  contextMenu: (entry: ListingEntry | undefined) => ReactNode
  placeMenu: (place: { hostPath: string; name: string; isPinned: boolean }) => ReactNode
  ask: ReactNode
  overflow: ReactNode
  /** For the element around the listing: the middle button opens tabs. */
  onAuxClick: (event: MouseEvent) => void
  /** The large picture of a file in the last of the columns. */
  stageOf: (entry: ListingEntry) => ReactNode
}

/** What a file's row shows of what is in it (`folders/preview-of.ts`). */
export type RowPreview = Pick<ListingItem, 'previewAspectRatio' | 'previewImageUrl' | 'previewIsIcon' | 'url'>
