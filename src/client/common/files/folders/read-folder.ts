import type { QueryClient, QueryFunctionContext, QueryKey } from '@tanstack/react-query'
import {
  applyFolderPatch,
  type FolderListing,
  type FolderPatch,
  type FolderTopEvent,
  type ListedFolder,
} from '../../../../shared/computer-folder-patch.ts'

type FolderEvents = AsyncIterator<FolderPatch | FolderTopEvent, unknown, void>

type FolderReads<Input> = {
  /** Returns the query function for a folder. Its cache entry stays current while an enabled reader follows it. */
  readFolder: (input: Input) => (read: Pick<QueryFunctionContext, 'client' | 'queryKey' | 'signal'>) => Promise<FolderListing>
  /** Whether a stream keeps this entry current. */
  isKeptUp: (hash: string) => boolean
  /** The first entries of a very large folder, while it is being read for the first time. */
  topOf: (hash: string) => ListedFolder | undefined
  onTop: (listener: () => void) => () => void
}

/**
 * Reads folders through their live listings. All readers of a folder share one stream, and a folder that nobody looks at has none:
 * background tabs disable their readers, and closed tabs remove them.
 */
export function createFolderReads<Input>(liveList: (input: Input, signal: AbortSignal) => Promise<FolderEvents>): FolderReads<Input> {
  /** By the hash of the cache entry that each stream keeps current. */
  const streams = new Map<string, AbortController>()
  const watchedCaches = new WeakSet<QueryClient>()
  const tops = new Map<string, ListedFolder>()
  const topListeners = new Set<() => void>()

  function showTop(folder: ListedFolder, { client, hash, queryKey }: Pick<KeptUp, 'client' | 'hash' | 'queryKey'>) {
    tops.set(hash, folder)
    for (const listener of topListeners) listener()
    void answered(client, queryKey).then(() => tops.delete(hash))
  }

  function endStream(hash: string) {
    streams.get(hash)?.abort()
    streams.delete(hash)
  }

  function watchCache(client: QueryClient) {
    if (watchedCaches.has(client)) return
    watchedCaches.add(client)
    client.getQueryCache().subscribe(({ query, type }) => {
      const isLeft = (type === 'observerRemoved' || type === 'observerOptionsUpdated') && !query.isActive()
      // If a read is in progress, leave the stream open, since a reader may come back. `keepUp` checks that later.
      if (type === 'removed' || (isLeft && query.state.fetchStatus === 'idle')) endStream(query.queryHash)
    })
  }

  async function keepUp({ client, events, hash, queryKey, stream }: KeptUp) {
    try {
      // The cache stores the result of the first read only after it has ended, and would overwrite an earlier change.
      await answered(client, queryKey)
      // Stop if the folder was only read in advance, and nobody follows it.
      while (!stream.signal.aborted && isFollowed(client, queryKey)) {
        const { done, value: event } = await events.next()
        if (done || stream.signal.aborted || !isFollowed(client, queryKey)) break
        if (event.kind === 'top') continue
        const folder = applyFolderPatch(client.getQueryData<FolderListing>(queryKey), event)
        if (!folder) {
          void client.invalidateQueries({ exact: true, queryKey })
          break
        }
        client.setQueryData<FolderListing>(queryKey, folder)
      }
    } catch {
      // If the error persists, the new read finds it again and reports it to the readers.
      if (!stream.signal.aborted) void client.invalidateQueries({ exact: true, queryKey })
    } finally {
      stream.abort()
      close(events)
      if (streams.get(hash) === stream) streams.delete(hash)
    }
  }

  return {
    isKeptUp: (hash) => streams.has(hash),
    topOf: (hash) => tops.get(hash),
    onTop: (listener) => {
      topListeners.add(listener)
      return () => void topListeners.delete(listener)
    },
    readFolder: (input) => async (read) => {
      const { client, queryKey } = read
      watchCache(client)
      const hash = queryAt(client, queryKey)?.queryHash ?? ''
      endStream(hash)
      const stream = new AbortController()
      const giveUp = () => stream.abort()
      read.signal.addEventListener('abort', giveUp, { once: true })
      try {
        const events = await liveList(input, stream.signal)
        let first = await events.next()
        if (!first.done && first.value.kind === 'top') {
          showTop(first.value.folder, { client, hash, queryKey })
          first = await events.next()
        }
        if (first.done || first.value.kind !== 'snapshot') {
          stream.abort()
          close(events)
          throw new Error("A folder's live listing sent no folder first")
        }
        streams.set(hash, stream)
        void keepUp({ client, events, hash, queryKey, stream })
        return first.value.folder
      } finally {
        // The cache may still abort the signal long after the read has ended.
        read.signal.removeEventListener('abort', giveUp)
      }
    },
  }
}

type KeptUp = { client: QueryClient; events: FolderEvents; hash: string; queryKey: QueryKey; stream: AbortController }

const queryAt = (client: QueryClient, queryKey: QueryKey) => client.getQueryCache().find({ exact: true, queryKey })
const isFollowed = (client: QueryClient, queryKey: QueryKey): boolean => queryAt(client, queryKey)?.isActive() ?? false

/** Settles once the current read of this entry has stored its result in the cache. */
async function answered(client: QueryClient, queryKey: QueryKey): Promise<void> {
  const query = queryAt(client, queryKey)
  if (!query || query.state.fetchStatus === 'idle') return
  await new Promise<void>((resolve) => {
    const stop = client.getQueryCache().subscribe((event) => {
      if (event.query !== query || (event.type !== 'removed' && query.state.fetchStatus !== 'idle')) return
      stop()
      resolve()
    })
  })
}

/** A stream that has already ended may reject this. */
const close = (events: FolderEvents): void => void events.return?.().catch(() => {})
