import { ORPCError } from '@orpc/client'
import { useQueries, useQuery, useQueryClient } from '@tanstack/react-query'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { useAtomValue } from 'jotai'
import { useCallback, useMemo, useState } from 'react'
import { extensionOf, extensionsPicturedAs } from '@tesselwick/shared/file-extensions.ts'
import type { ComputerEntry, RefusedFolder } from '../../../../../shared/computer-folder-patch.ts'
import { folderOf } from '../../../../../shared/host-path.ts'
import { useIsActiveTab } from '../../../../kit/hooks/active-tab.ts'
import { computerFolderOptions, useFolderTop } from '../../../../common/files/folders/computer-folder.ts'
import { useComputerPlaces } from '../../../../common/files/folders/computer-places.ts'
import { macosAsksFirst } from '../../../../common/files/folders/macos-asks-first.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import type { ListingItem } from '../../listing/contracts.ts'
import { pathParent } from '../../../../common/files/listing/listing-index.ts'
import { tesselwickFolderGlyphUrl } from '../../../../kit/icons/folder-glyph.tsx'
import { useTheme } from '../../../../common/base/theme-provider.tsx'
import { useFoundNames } from '../../find/use-found-names.ts'
import { hostPathIn, listingPathOf, recentListingPath, RECENTS } from '../host-paths.ts'
import { hiddenFilesAtom } from '../looks.ts'
import { createFolderItems, withoutDeletedFolders } from './folder-items.ts'
import { fileVersionOf, getComputerFileUrl, getComputerThumbnailUrl } from '../../../../../shared/app-files.ts'
import { currentOs, type OperatingSystem } from '../../../../../shared/os-conventions.ts'
import { RENDERED_EXTENSIONS } from '../../../../../shared/rendered-kinds.ts'
import type { RowPreview } from '../contracts.ts'

/** A folder that was read this recently isn't read again when its row is expanded. */
const REFRESH_MS = 5000
const RECENT_FILES = 200

type Opened = { root: string; prefixes: readonly string[] }

/** The folders above and at a path of a listing, from the root down. */
function prefixesOf(path: string): string[] {
  const prefixes = [path]
  for (let at = path; at; at = pathParent(at)) prefixes.unshift(pathParent(at))
  return prefixes
}

/**
 * The rows of a page: those of the current folder, the folders above it, all expanded folders and those in which a search finds something.
 * They update as the folders change.
 */
export function usePageFolders(root: string, current: string, { isByName, search }: { isByName: boolean; search: string }) {
  const isUp = useIsActiveTab()
  const client = useQueryClient()
  const [opened, setOpened] = useState<Opened>({ root, prefixes: [] })
  const isRecents = root === RECENTS

  const searched = isRecents ? undefined : hostPathIn(root, current)
  const found = useFoundNames(
    {
      each: 'folder',
      folders: searched === undefined ? [] : [searched],
      hidden: useAtomValue(hiddenFilesAtom),
      ownOnly: false,
      words: search,
    },
    { enabled: isUp },
  )
  const prefixes = useMemo(() => {
    if (hostPathIn(root, '') === undefined) return []
    // Folders that were expanded elsewhere no longer need to be watched.
    const unfolded = opened.root === root ? opened.prefixes.filter((path) => path.startsWith(current)) : []
    const holding = found.paths.flatMap((hostPath) => {
      const path = listingPathOf(root, hostPath, true)
      return path?.startsWith(current) ? prefixesOf(path) : []
    })
    return Array.from(new Set([...prefixesOf(current), ...unfolded, ...holding]))
  }, [current, found.paths, opened, root])
  const reads = useQueries({
    queries: prefixes.map((prefix) => ({ ...computerFolderOptions({ id: WINDOW_ID, path: hostPathIn(root, prefix)! }), enabled: isUp })),
  })
  const recents = useQuery({
    ...liveOptions(rpcClient.history.live.files)({ input: { limit: RECENT_FILES } }),
    enabled: isRecents && isUp,
  })

  const itemsOf = useItemsOf()
  const [lastItems] = useState(() => keepLast<ListingItem[]>())
  const [lastRefusals] = useState(() => keepLast<(path: string) => RefusedFolder | undefined>())
  const onScreen = reads[prefixes.indexOf(current)]
  const top = useFolderTop(onScreen?.isPending && isByName ? hostPathIn(root, current) : undefined)
  const folders = reads.map((read) => (read === onScreen ? (read.data ?? top) : read.data))
  const { data: recentFiles } = recents
  const recentItems = useMemo(() => recentFiles?.map((file) => itemsOf.recent(file)) ?? [], [itemsOf, recentFiles])
  const items = isRecents
    ? recentItems
    : lastItems([itemsOf, current, ...prefixes, ...folders], () => {
        const read = prefixes.map((prefix, at) => ({ prefix, folder: folders[at] }))
        return itemsOf.folders(withoutDeletedFolders(read, current))
      })

  /**
   * Whether the system would ask the person for permission when this folder is read. Such a folder should only be read if the person opens
   * it.
   */
  const asksFirst = useCallback(
    (hostPath: string): boolean =>
      macosAsksFirst(hostPath) &&
      !macosAsksFirst(folderOf(hostPath)) &&
      client.getQueryData(computerFolderOptions({ id: WINDOW_ID, path: hostPath }).queryKey) === undefined,
    [client],
  )
  const listing = onScreen?.data
  const { refetch: askRecents } = recents

  return {
    items,
    /** The search through all folders below the current one. Undefined where there are none. */
    finding: searched === undefined ? undefined : { hasMore: found.hasMore, isLooking: found.isLooking || reads.some(isFirstRead) },
    /** The current folder, once it has been read. */
    folder: listing,
    isLoading: isRecents ? recents.isPending : (onScreen?.isPending ?? false),
    /**
     * The current folder doesn't exist, or no longer does. While it is being read again, it may be back: an undo restores a folder that the
     * page has seen disappear.
     */
    isGone: !onScreen?.isFetching && onScreen?.error instanceof ORPCError && onScreen.error.code === 'NOT_FOUND',
    error: isRecents ? recents.error : onScreen?.error,
    /** Stays the same function until a folder changes. */
    refusalOf: lastRefusals([...prefixes, ...folders], () => (path) => {
      const folder = folders[prefixes.indexOf(path)]
      return folder?.kind === 'refused' ? folder : undefined
    }),
    asksFirst,

    /** Called when a folder is expanded or collapsed. */
    onOpenFolderChange: useCallback(
      (path: string, isOpen: boolean) =>
        setOpened((before) => {
          const known = before.root === root ? before.prefixes : []
          if (isOpen) return known.includes(path) ? before : { root, prefixes: [...known, path] }
          return { root, prefixes: known.filter((one) => !one.startsWith(path)) }
        }),
      [root],
    ),
    /** Returns nothing itself, because the rows arrive through `items`. */
    loadChildren: useCallback(
      async ({ path }: { path: string }) => {
        const hostPath = hostPathIn(root, path)
        if (root === RECENTS || hostPath === undefined) return { items: [] }
        setOpened((before) => {
          const known = before.root === root ? before.prefixes : []
          return known.includes(path) ? before : { root, prefixes: [...known, path] }
        })
        await client.fetchQuery(computerFolderOptions({ id: WINDOW_ID, path: hostPath }, { staleMs: REFRESH_MS }))
        return { items: [] }
      },
      [client, root],
    ),
    prefetch: useCallback(
      (path: string) => {
        const hostPath = hostPathIn(root, path)
        if (hostPath !== undefined && !asksFirst(hostPath))
          void client.prefetchQuery(computerFolderOptions({ id: WINDOW_ID, path: hostPath }, { staleMs: REFRESH_MS }))
      },
      [asksFirst, client, root],
    ),
    /** Reads the folders again that don't update by themselves. */
    reread: useCallback(() => {
      void client.refetchQueries({ queryKey: rpcClient.workspace.computer.list.key(), stale: true, type: 'active' })
      if (isRecents) void askRecents()
    }, [askRecents, client, isRecents]),
  }
}

function useItemsOf() {
  const { resolvedTheme } = useTheme()
  const output = useComputerPlaces()?.pinned.find(({ kind }) => kind === 'output')?.path
  const workspace = useWorkspaceFolder()
  return useMemo(() => {
    const glyphOf = (hostPath: string) =>
      tesselwickFolderGlyphUrl(hostPath, { ...(output && { outputFolder: output }), ...(workspace && { workspace }) })
    const preview = (entry: Parameters<typeof previewOf>[0]) => previewOf(entry, resolvedTheme)
    return {
      folders: createFolderItems({ glyphOf, previewOf: preview }),
      recent({ changedAt, createdAt, mimeType, modifiedAt, name, openedAt, path, size }: OpenedFile): ListingItem {
        return {
          kind: 'file',
          path: recentListingPath(path),
          name,
          size,
          contentType: mimeType,
          createdAt: new Date(createdAt).toISOString(),
          updatedAt: new Date(modifiedAt).toISOString(),
          openedAt: new Date(openedAt).toISOString(),
          ...preview({ kind: 'file', createdAt, mimeType, modifiedAt, changedAt, name, path, size }),
        }
      },
    }
  }, [output, resolvedTheme, workspace])
}
const isFirstRead = ({ isFetching, isPending }: { isFetching: boolean; isPending: boolean }) => isFetching && isPending

type OpenedFile = Omit<Extract<ComputerEntry, { kind: 'file' }>, 'kind'> & {
  createdAt: number
  modifiedAt: number
  openedAt: number
}

export function useWorkspaceFolder(): string | undefined {
  const { data } = useQuery({ ...rpcClient.workspaces.folder.queryOptions(), staleTime: Number.POSITIVE_INFINITY })
  return data?.path ?? undefined
}

/** Caches one result until its inputs change. Unlike with `useMemo`, the number of inputs may vary. */
function keepLast<Made>() {
  let last: { from: readonly unknown[]; made: Made } | undefined
  return (from: readonly unknown[], make: () => Made): Made => {
    if (last?.from.length !== from.length || from.some((one, at) => one !== last?.from[at])) last = { from, made: make() }
    return last!.made
  }
}

const PICTURE_SIZE = 512

/** The extensions of files that have a thumbnail, besides pictures. */
const thumbnailExtensions = (os: OperatingSystem): ReadonlySet<string> =>
  os === 'linux' ? RENDERED_EXTENSIONS : new Set([...RENDERED_EXTENSIONS, ...extensionsPicturedAs('system', 'system-text')])
const THUMBNAIL_EXTENSIONS = thumbnailExtensions(currentOs())

/** The URLs of a file's content and its thumbnail, for its row. */
function previewOf(entry: ComputerEntry, theme: 'dark' | 'light'): RowPreview {
  if (entry.kind === 'folder') return {}
  const { mimeType, name, path: hostPath } = entry
  const version = fileVersionOf(entry)
  const url = getComputerFileUrl({ hostPath, version })
  const previewImageUrl = () => getComputerThumbnailUrl({ hostPath, size: PICTURE_SIZE, theme, version })
  if (entry.package) return { url, previewImageUrl: previewImageUrl(), previewIsIcon: true, previewAspectRatio: 1 }
  const hasPicture = mimeType?.startsWith('image/') || THUMBNAIL_EXTENSIONS.has(extensionOf(name))
  return hasPicture ? { url, previewImageUrl: previewImageUrl() } : { url }
}
