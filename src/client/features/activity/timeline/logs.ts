import { useInfiniteQuery, useQuery, useQueryClient, type InfiniteData, type QueryClient } from '@tanstack/react-query'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { useEffect, useMemo, useRef, useState } from 'react'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import type { Entry, ListedRequest, LoadedLog, LogName } from './timeline.ts'

// What the screen has read of both logs. Older entries are read in pages, once. The newest are read repeatedly while the screen is visible,
// since a request is logged only when it ends.

const FIRST_PAGE = 200
const MAX_PAGE = 20_000
/** The most entries that the main process can return at once without holding up other requests. */
const MAX_ASKED = 5000
/** Longer than any request takes, and than another computer's requests take to arrive here. */
const RECENT_MS = 15 * 60_000
const READ_AGAIN_MS = 10_000

/** `next` is where the next page begins; none after the last. */
type Page<Item, Place> = { items: readonly Item[]; next?: Place | undefined }
type Asked<Place> = { from?: Place; limit: number; since?: number }
type Read<Item, Place> = (asked: Asked<Place>, signal: AbortSignal) => Promise<Page<Item, Place>>

const readActions: Read<PersonAction, { until: number; skip: number }> = async ({ from, ...asked }, signal) => {
  const { actions, next } = await rpcClient.activity.actions.call({ ...asked, ...from }, { signal })
  return { items: actions, next }
}

const readRequests: Read<ListedRequest, { id: string; startedAt: number }> = async ({ from, ...asked }, signal) => {
  const items = await rpcClient.activity.requests.call({ ...asked, ...(from && { before: from }) }, { signal })
  const last = items.length < asked.limit ? undefined : items.at(-1)
  return { items, next: last && { id: last.id, startedAt: last.startedAt } }
}

/** Reads a page of any length by splitting it into requests that the main process allows. */
async function readPage<Item, Place>(read: Read<Item, Place>, asked: Asked<Place>, signal: AbortSignal): Promise<Page<Item, Place>> {
  const found: Item[] = []
  for (let { from } = asked; ;) {
    const limit = Math.min(asked.limit - found.length, MAX_ASKED)
    const { items, next } = await read({ ...asked, limit, ...(from !== undefined && { from }) }, signal)
    found.push(...items)
    if (next === undefined || found.length >= asked.limit) return { items: found, next }
    from = next
  }
}

const LOGS_KEY = ['activity logs']
const keyOf = (log: LogName, part: 'older' | 'recent') => [...LOGS_KEY, log, part]
const UNREAD: LoadedLog<never> = { items: [], complete: false }

type ReadLog<Item> = {
  loaded: LoadedLog<Item>
  isReading: boolean
  failure: Error | null
  readOlder: () => void
  retry: () => void
}

/**
 * Reads one log. Everything after the time `parted` is read repeatedly. Everything before it comes in pages, the first of which begins at
 * `first`.
 */
function useLog<Item, Place>(log: LogName, read: Read<Item, Place>, { first, parted }: { first: Place; parted: number }): ReadLog<Item> {
  const isUp = useIsActiveTab()
  const older = useInfiniteQuery({
    queryKey: [...keyOf(log, 'older'), parted],
    queryFn: ({ pageParam, signal }) => readPage(read, pageParam, signal),
    initialPageParam: { from: first, limit: FIRST_PAGE },
    // Each new page is merged into everything read so far, so pages get longer the further back the person goes.
    getNextPageParam: ({ next }, _, { limit }) => next && { from: next, limit: Math.min(2 * limit, MAX_PAGE) },
    enabled: isUp,
    gcTime: 0,
    staleTime: Infinity,
  })
  const recent = useQuery({
    queryKey: [...keyOf(log, 'recent'), parted],
    queryFn: async ({ signal }) => (await readPage(read, { limit: Infinity, since: parted + 1 }, signal)).items,
    enabled: isUp,
    gcTime: 0,
    refetchInterval: READ_AGAIN_MS,
  })
  const { data, error, hasNextPage, isFetching } = older
  const loaded = useMemo(
    (): LoadedLog<Item> =>
      data && recent.data ? { items: [...recent.data, ...data.pages.flatMap(({ items }) => items)], complete: !hasNextPage } : UNREAD,
    [data, hasNextPage, recent.data],
  )
  return {
    loaded,
    isReading: isFetching || recent.isLoading,
    failure: error ?? (recent.isLoadingError ? recent.error : null),
    readOlder: () => void (hasNextPage && !isFetching && older.fetchNextPage()),
    retry() {
      if (error) void (data ? older.fetchNextPage() : older.refetch())
      if (recent.isError) void recent.refetch()
    },
  }
}

type ActivityLogs = { actions: ReadLog<PersonAction>; requests: ReadLog<ListedRequest> }

export function useActivityLogs(): ActivityLogs {
  const [parted] = useState(() => Date.now() - RECENT_MS)
  useReadAnewWhenCleared()
  useFreshTitles()
  return {
    actions: useLog('actions', readActions, { first: { until: parted, skip: 0 }, parted }),
    requests: useLog('requests', readRequests, { first: { id: '', startedAt: parted + 1 }, parted }),
  }
}

/** Drops what was read and starts over, after entries were deleted. */
const readActivityAnew = (client: QueryClient): Promise<void> => client.resetQueries({ queryKey: LOGS_KEY })

/** Activity can be cleared from any window, and together with browsing data. */
function useReadAnewWhenCleared() {
  const client = useQueryClient()
  const times = useQuery(liveOptions(rpcClient.activity.live.cleared)()).data
  const read = useRef(times)
  useEffect(() => {
    if (read.current !== undefined && times !== read.current) void readActivityAnew(client)
    read.current = times
  }, [client, times])
}

const titlesOf = (rows: readonly ChatListRow[]) => Object.fromEntries(rows.map(({ id, title }) => [id, title]))

/** Requests carry the titles of their chats, so they are read again when a chat is renamed or deleted. */
function useFreshTitles() {
  const client = useQueryClient()
  const titles = useQuery({ ...chatListOptions, select: titlesOf }).data
  const read = useRef(titles)
  useEffect(() => {
    const isOld = Object.entries(read.current ?? {}).some(([id, title]) => titles?.[id] !== title)
    read.current = titles
    if (isOld) void client.invalidateQueries({ queryKey: [...LOGS_KEY, 'requests'] })
  }, [client, titles])
}

/** Deletes a row for good. Returns how many of its requests remain because they belong to another computer. */
export function useRemoveEntry(): (entry: Entry) => Promise<number> {
  const client = useQueryClient()
  const takeOut = <Item>(log: LogName, isGone: (item: Item) => boolean) =>
    client.setQueriesData<InfiniteData<Page<Item, unknown>>>(
      { queryKey: keyOf(log, 'older') },
      (data) => data && { ...data, pages: data.pages.map((page) => ({ ...page, items: page.items.filter((item) => !isGone(item)) })) },
    )
  return async (entry) => {
    if (entry.kind === 'action') {
      await rpcClient.activity.remove.call({ actions: [entry.action], requests: [] })
      takeOut('actions', (action) => action === entry.action)
      await client.invalidateQueries({ queryKey: keyOf('actions', 'recent') })
      return 0
    }
    const ids = new Set(entry.turn.requests.map(({ id }) => id))
    const { requestsKept } = await rpcClient.activity.remove.call({ actions: [], requests: Array.from(ids) })
    // Only reading the log again shows which requests remain.
    if (requestsKept) await readActivityAnew(client)
    else takeOut<ListedRequest>('requests', ({ id }) => ids.has(id))
    await client.invalidateQueries({ queryKey: keyOf('requests', 'recent') })
    return requestsKept
  }
}
