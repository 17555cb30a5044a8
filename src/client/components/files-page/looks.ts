import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { getDefaultStore } from 'jotai'
import { VIEW_KEY } from '../../../shared/kept-files.ts'
import { api } from '../../lib/bridge-api.ts'
import { keptAtom, type ReadKept } from '../../lib/kept-state.ts'
import type { ListingView } from '../file-system/contracts.ts'
import type { FileSystemGrouping, FileSystemSort } from '../file-system/model/sorting.ts'
import { hostPathIn } from './host-paths.ts'

/** How the person last had a folder shown. */
export type FolderLook = { sort: FileSystemSort; group?: FileSystemGrouping; view?: ListingView }
/** By the folders' keys, the one set last at the end. */
export type FolderLooks = Readonly<Record<string, FolderLook>>

export const KEPT_LOOKS = 500
const VIEWS: readonly ListingView[] = ['icons', 'list', 'table', 'columns', 'gallery']
const SORTS: readonly FileSystemSort['key'][] = ['name', 'kind', 'size', 'createdAt', 'updatedAt', 'openedAt']
const GROUPS: readonly FileSystemGrouping[] = ['kind', 'size', 'createdAt', 'updatedAt']
export const FIRST_SORT: FileSystemSort = { key: 'name', direction: 'asc' }
/** What was opened last comes first, where files are listed for that. */
export const RECENTS_SORT: FileSystemSort = { key: 'openedAt', direction: 'desc' }

const readView: ReadKept<ListingView> = (value, initial) => VIEWS.find((view) => view === value) ?? initial
/** The layout chosen last, in which folders without a look of their own arrive. */
export const viewAtom = keptAtom<ListingView>('view', VIEW_KEY, 'table', readView)

export const folderLooksAtom = keptAtom<FolderLooks>('view', 'files-looks.v1', {}, (value) =>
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

/** One key for a folder, from whichever root it is looked at. */
export const folderKeyOf = (root: string, path: string): string => hostPathIn(root, path) ?? expandHomePath(root, api?.homeDir)

/** The looks with a folder's own at the end; the one set longest ago goes when there are too many. */
export function withLook(looks: FolderLooks, key: string, look: FolderLook): FolderLooks {
  const others = Object.entries(looks).filter(([other]) => other !== key)
  return Object.fromEntries([...others, [key, look] as const].slice(-KEPT_LOOKS))
}

/** The layout in which a folder arrives. */
const arrivalViewIn = (looks: FolderLooks, last: ListingView, root: string, path: string): ListingView =>
  looks[folderKeyOf(root, path)]?.view ?? last

export function arrivalViewOf(root: string, path: string): ListingView {
  const store = getDefaultStore()
  return arrivalViewIn(store.get(folderLooksAtom), store.get(viewAtom), root, path)
}
