import { hashKey, queryOptions, skipToken, useQuery, type QueryClient, type UseQueryResult } from '@tanstack/react-query'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { useSyncExternalStore } from 'react'
import { fileVersionOf } from '../../../../shared/app-files.ts'
import { FOLDER_STALE_MS, shareEntries, type FolderListing, type ListedFolder } from '../../../../shared/computer-folder-patch.ts'
import { unpackFolder } from '../../../../shared/packed-folder.ts'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { rpcClient } from '../../base/rpc/client.ts'
import { createFolderReads } from './read-folder.ts'

const { list, live } = rpcClient.workspace.computer
type FolderAsked = Parameters<typeof list.call>[0]

const { isKeptUp, onTop, readFolder, topOf } = createFolderReads(async (input: FolderAsked, signal) => {
  const events = await live.list.call(input, { signal })
  return {
    async next() {
      const { done, value } = await events.next()
      return done ? { done, value: undefined } : { done: false, value: unpackFolder(value) }
    },
    return: () => events.return(undefined) as Promise<IteratorReturnResult<undefined>>,
  }
})

/**
 * The query options for a folder of this computer, shared by all readers in a window. Use `skipToken` if there is no folder yet. In a
 * background tab, the reader must be off (`enabled`), as in `useComputerFolder`.
 */
export function computerFolderOptions(input: FolderAsked | typeof skipToken, { staleMs = FOLDER_STALE_MS }: { staleMs?: number } = {}) {
  return queryOptions({
    queryKey: list.queryOptions({ input }).queryKey,
    queryFn: input === skipToken ? skipToken : readFolder(input),
    structuralSharing: (previous, next) => shareEntries(previous as FolderListing | undefined, next as FolderListing),
    // A folder that is being followed never needs to be read again. Without that, it may have changed at any time.
    staleTime: ({ queryHash }) => (isKeptUp(queryHash) ? Number.POSITIVE_INFINITY : staleMs),
  })
}

/** The current content of a folder on this computer, followed while the caller's tab is active. */
export function useComputerFolder(hostPath: string | undefined): UseQueryResult<FolderListing> {
  const isUp = useIsActiveTab()
  const input = hostPath === undefined ? skipToken : { id: WINDOW_ID, path: hostPath }
  return useQuery({ ...computerFolderOptions(input), enabled: isUp && input !== skipToken })
}

/** The first entries of a very large folder by name, while it is read for the first time. */
export function useFolderTop(hostPath: string | undefined): ListedFolder | undefined {
  const hash = hostPath === undefined ? '' : hashKey(computerFolderOptions({ id: WINDOW_ID, path: hostPath }).queryKey)
  return useSyncExternalStore(onTop, () => topOf(hash))
}

/** Returns a file's version from any folder that the window has read. This is the same that the file's own watch reports. */
export function listedVersion(client: QueryClient, hostPath: string): string | undefined {
  for (const [, folder] of client.getQueriesData<FolderListing>({ queryKey: list.key() })) {
    if (folder?.kind !== 'listing') continue
    const file = folder.entries.find(({ kind, path }) => kind === 'file' && path === hostPath)
    if (file?.modifiedAt !== undefined) return fileVersionOf(file)
  }
  return undefined
}
