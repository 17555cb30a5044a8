import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { getDefaultStore } from 'jotai'
import { FOLDER_LOOKS_KEY, VIEW_KEY } from '../../../../shared/kept-files.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { keptAtom, type ReadKept } from '../../../common/base/kept-state.ts'
import type { ListingView } from '../listing/contracts.ts'
import type { FileSystemGrouping, FileSystemSort } from '../../../common/files/listing/sorting.ts'
import { hostPathIn } from './host-paths.ts'

/** How the person last chose to view a folder. */
export type FolderLook = { sort: FileSystemSort; group?: FileSystemGrouping; view?: ListingView }
/** By folder key. The one changed last is at the end. */
export type FolderLooks = Readonly<Record<string, FolderLook>>

export const KEPT_LOOKS = 500
const VIEWS: readonly ListingView[] = ['icons', 'list', 'table', 'columns', 'gallery']
const SORTS: readonly FileSystemSort['key'][] = ['name', 'kind', 'size', 'createdAt', 'updatedAt', 'openedAt']
const GROUPS: readonly FileSystemGrouping[] = ['kind', 'size', 'createdAt', 'updatedAt']
export const FIRST_SORT: FileSystemSort = { key: 'name', direction: 'asc' }
/** Recents are sorted by when they were last opened, latest first. */
export const RECENTS_SORT: FileSystemSort = { key: 'openedAt', direction: 'desc' }

/** Whether folders and searches show hidden files. */
export const hiddenFilesAtom = keptAtom<boolean>('view', 'files-hidden.v1', false)

const readView: ReadKept<ListingView> = (value, initial) => VIEWS.find((view) => view === value) ?? initial
/** The view chosen last. Folders without settings of their own open in it. */
export const viewAtom = keptAtom<ListingView>('view', VIEW_KEY, 'table', readView)

export const folderLooksAtom = keptAtom<FolderLooks>('view', FOLDER_LOOKS_KEY, {}, (value) =>
  typeof value === 'object' && value !== null
    ? Object.fromEntries(Object.entries(value).flatMap(([key, look]) => (isLook(look) ? [[key, look]] : [])))
    : {},
)

function isLook(look: unknown): look is FolderLook {
  const { group, sort, view } = (look ?? {}) as Partial<FolderLook>
  return (
    SORTS.includes(sort?.key as FileSystemSort['key']) &&
    (sort!.direction === 'asc' || sort!.direction === 'desc') &&
    (group === undefined || GROUPS.includes(group)) &&
    (view === undefined || VIEWS.includes(view))
  )
}

/** The key of a folder, which is the same from whichever root it is viewed. */
export const folderKeyOf = (root: string, path: string): string => hostPathIn(root, path) ?? expandHomePath(root, api?.homeDir)

/** Adds a folder's settings at the end. If there are too many, removes those that were changed longest ago. */
export function withLook(looks: FolderLooks, key: string, look: FolderLook): FolderLooks {
  const others = Object.entries(looks).filter(([other]) => other !== key)
  return Object.fromEntries([...others, [key, look] as const].slice(-KEPT_LOOKS))
}

/** The view in which a folder opens. */
const arrivalViewIn = (looks: FolderLooks, last: ListingView, root: string, path: string): ListingView =>
  looks[folderKeyOf(root, path)]?.view ?? last

export function arrivalViewOf(root: string, path: string): ListingView {
  const store = getDefaultStore()
  return arrivalViewIn(store.get(folderLooksAtom), store.get(viewAtom), root, path)
}
