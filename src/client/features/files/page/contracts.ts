import type { MouseEvent, ReactNode } from 'react'
import type { FilesWay } from '../screen/use-files-step.ts'
import type { InfoItem } from '../../../common/files/info/info-item.ts'
import type { ListingEntry, ListingItem, ListingView } from '../listing/contracts.ts'
import type { FileSystemSort, SortKey } from '../../../common/files/listing/sorting.ts'
import type { RowSlotElements } from '../../../common/tabs/row-slots.ts'

// What the page of a Files tab, the surrounding screen and the menus agree on. The screen decides between a folder and an open file. The
// page shows the folder and carries out everything that changes files. The menus call the page.

export type ComputerPageProps = {
  /** The result of `useFilesStep`. The page uses it to open folders, select and search. */
  way: FilesWay
  /** The slots in the row above, which the toolbar fills. Without them, the toolbar has its own row. */
  slots?: RowSlotElements
  /** Opens a file in this tab. `tree` is the folder to show beside it. */
  onOpenFile: (entry: ListingEntry, hostPath: string, tree: string | undefined) => void
  /** Called whenever the selection changes. */
  onSelectionChange?: (selected: readonly ListingEntry[], hostPathOf: FilesPage['hostPathOf']) => void
  /** Called for every new current folder, with undefined if it isn't a folder of the computer. */
  onFolderChange?: (hostPath: string | undefined) => void

  /** The menus around the listing: `useFilesMenus` in `menus/`. Must always be the same function, because it is a hook. */
  useMenus: (page: FilesPage) => FilesMenus

  /** The path of the file that is open beside the page. The page then consists of the listing only. */
  besideFile?: string
  /** Called when the person has gone to something else beside the open file. Undefined if it isn't a single file. */
  onChosen?: (chosen: { file: string; select: string } | undefined, isHeld: boolean) => void

  /** Opens the information card. */
  onInfoShow?: (items: readonly InfoItem[]) => void
  onQuickLook?: ShowInQuickLook
  onQuickLookFollow?: ShowInQuickLook
  quickLookOpen?: boolean
}

/** `element` returns the row's current element, from which the panel grows. */
export type ShowInQuickLook = (entry: ListingEntry, hostPath: string, element: () => Element | null) => void

/** The page as its menus, toolbar and previews see it. It is a new object on every render. */
export type FilesPage = {
  /** "~", the path of any folder, "recents:" or "computer:". */
  root: string
  isRecents: boolean
  view: ListingView
  /** The listing path of the current folder. */
  current: string
  /** The current folder's path on this computer. Undefined in Recents. */
  folderOnScreenPath: string | undefined
  selectedItems: readonly ListingEntry[]
  /** The selected row that leads. */
  selectedItem: ListingEntry | undefined
  /** Leaves out rows hidden by a search or a collapsed folder, because the person doesn't mean those. */
  inSight: (entries: readonly ListingEntry[]) => readonly ListingEntry[]
  entryAt: (path: string) => ListingEntry | undefined
  /** The path of a row on this computer. */
  hostPathOf: (entry: ListingEntry) => string | undefined
  /** Why one of the entries can't be moved or changed. Undefined if all can. */
  keptReasonOf: (entries: readonly ListingEntry[]) => string | undefined
  sort: FileSystemSort
  sortBy: (key: SortKey) => void
  actions: FilesActions
  /** Passed on from the screen. */
  onInfoShow?: (items: readonly InfoItem[]) => void
  onQuickLook?: (entry: ListingEntry) => void
}

/** Everything that the person can do to files here. Each action returns at once and reports its own result to the person. */
export type FilesActions = {
  /** Walks into a folder, or opens a file in this tab. */
  open: (entry: ListingEntry) => void
  /** Opens a tab for each entry, and shows the first. */
  openSeveral: (entries: readonly ListingEntry[]) => void
  rename: (entry: ListingEntry) => void
  duplicate: (entries: readonly ListingEntry[]) => void
  copyFiles: (entries: readonly ListingEntry[]) => void
  cutFiles: (entries: readonly ListingEntry[]) => void
  trash: (entries: readonly ListingEntry[]) => void
  /** Copies the paths as text. Without entries, copies the path of the current folder. */
  copyPath: (entries: readonly ListingEntry[]) => void
  /** This and the next two are undefined where nothing can be added, as in Recents. */
  newFolder?: () => void
  /** Pastes into the given folder, or else into the current one. */
  paste?: (into?: ListingEntry) => void
  /** Pastes by moving, even what was copied. Undefined on systems without such a shortcut. */
  moveHere?: (into?: ListingEntry) => void
  /** Opens the folder that contains a row of Recents. */
  showInFolder?: (entry: ListingEntry) => void
  /** Focuses the listing, for a menu that closes. */
  focusBrowser: () => void
}

/**
 * The menus of a page. The page renders `contextMenu` as the menu around its listing, with the row under the pointer if there is one. It
 * renders `placeMenu` for a place in the sidebar, and `ask` and `overflow` at the end of its toolbar. The places, their toggle
 * (`places/places-toggle.tsx`) and the rest of the toolbar belong to the page itself.
 */
export type FilesMenus = {
  contextMenu: (entry: ListingEntry | undefined) => ReactNode
  placeMenu: (place: { hostPath: string; name: string; isPinned: boolean }) => ReactNode
  ask: ReactNode
  overflow: ReactNode
  /** For the element around the listing. A middle click opens tabs. */
  onAuxClick: (event: MouseEvent) => void
  /** The large preview in the last column. */
  stageOf: (entry: ListingEntry) => ReactNode
}

/** What a file's row shows of the file's content. See `folders/preview-of.ts`. */
export type RowPreview = Pick<ListingItem, 'previewAspectRatio' | 'previewImageUrl' | 'previewIsIcon' | 'url'>
