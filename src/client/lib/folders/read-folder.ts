import type { QueryClient, QueryFunctionContext, QueryKey } from '@tanstack/react-query'
import {
  applyFolderPatch,
  type FolderListing,
  type FolderPatch,
  type FolderTopEvent,
  type ListedFolder,
} from '../../../shared/computer-folder-patch.ts'

type FolderEvents = AsyncIterator<FolderPatch | FolderTopEvent, unknown, void>

type FolderReads<Input> = {
  /** The read of a folder's entry in the query cache. The entry then stays current for as long as an enabled reader follows it. */
  readFolder: (input: Input) => (read: Pick<QueryFunctionContext, 'client' | 'queryKey' | 'signal'>) => Promise<FolderListing>
  /** Whether a stream keeps that entry current. */
  isKeptUp: (hash: string) => boolean
  /** What stands at the top of a very large folder, for as long as that entry is still being read for the first time. */
  topOf: (hash: string) => ListedFolder | undefined
  onTop: (listener: () => void) => () => void
}

/**
 * Reads folders by their live listings. One stream serves all readers of a folder, and none is open for a folder that nobody looks at:
 * a tab behind another disables its readers, a closed one takes them away.
 */
export function createFolderReads<Input>(liveList: (input: Input, signal: AbortSignal) => Promise<FolderEvents>): FolderReads<Input> {
  /** By the hash of the entry that each keeps current. */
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
      // A reader may come back before a reading under way is done; `keepUp` looks again then.
      if (type === 'removed' || (isLeft && query.state.fetchStatus === 'idle')) endStream(query.queryHash)
    })
  }

  async function keepUp({ client, events, hash, queryKey, stream }: KeptUp) {
    try {
      // The cache writes the opening read's answer after the read: a change put in before would be lost.
      await answered(client, queryKey)
      // Nobody follows what was only read ahead.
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
      // What went wrong is found again by the new read, which tells the readers.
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
        // Later the cache may abort a read that has long been answered.
        read.signal.removeEventListener('abort', giveUp)
      }
    },
  }
}

type KeptUp = { client: QueryClient; events: FolderEvents; hash: string; queryKey: QueryKey; stream: AbortController }

const queryAt = (client: QueryClient, queryKey: QueryKey) => client.getQueryCache().find({ exact: true, queryKey })
const isFollowed = (client: QueryClient, queryKey: QueryKey): boolean => queryAt(client, queryKey)?.isActive() ?? false

/** Settles once the entry's read under way has put its answer into the cache. */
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

/** A stream that is over may refuse. */
const close = (events: FolderEvents): void => void events.return?.().catch(() => {})
