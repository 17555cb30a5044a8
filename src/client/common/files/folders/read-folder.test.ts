/*
 * Tests the folder reads against a real query cache and a simulated live listing. Each test sets
 * up its own computer, whose generator first yields the current folder and then whatever the test
 * tells it. Query observers play the tabs, and the result is read back from the cache as a short
 * string such as `a 2,b 1`. The numbers of open streams and of reads show whether readers share a
 * stream and whether it ends. Streams and cache settle asynchronously, hence the polling with
 * `vi.waitFor`.
 */
import { hashKey, QueryClient, QueryObserver } from '@tanstack/react-query'
import { afterEach, expect, test, vi } from 'vitest'
import type { FileEntry, FolderListing, FolderPatch, FolderTopEvent, ListedFolder } from '../../../../shared/computer-folder-patch.ts'
import { createFolderReads } from './read-folder.ts'

const file = (name: string, size = 1): FileEntry => ({ kind: 'file', name, path: `/d/${name}`, size })
const head: Omit<ListedFolder, 'entries'> = { kind: 'listing', path: '/d', display: '/d', total: 1, truncated: false }
const snapshot = (...entries: FileEntry[]): FolderPatch => ({ kind: 'snapshot', folder: { ...head, entries } })
const patch = (...upserts: FileEntry[]): FolderPatch => ({ kind: 'patch', head, removed: [], upserts })
const refused: FolderPatch = { kind: 'snapshot', folder: { kind: 'refused', path: '/d', display: '/d', reason: 'account' } }

type Told = FolderPatch | FolderTopEvent | Error
/** A main process whose folder changes when the test says so. `open` contains the streams that are being read. */
function computer() {
  const open: ((event: Told) => void)[] = []
  let now: FolderPatch | FolderTopEvent = snapshot(file('a'))
  let reads = 0
  async function* liveList(_: unknown, signal: AbortSignal): AsyncGenerator<FolderPatch | FolderTopEvent, void, void> {
    reads++
    // Taken when the reading starts, so a later `becomes` affects only the next reading.
    const events = [now] as Told[]
    let wake = () => {}
    const tell = (event: Told) => {
      events.push(event)
      wake()
    }
    open.push(tell)
    // Ends a pending wait, so that the loop sees the abort and `finally` runs. Without this, the
    // stream would stay in `open` until the next event.
    signal.addEventListener('abort', () => wake())
    try {
      while (!signal.aborted) {
        const event = events.shift()
        if (event instanceof Error) throw event
        if (event) yield event
        else await new Promise<void>((resolve) => (wake = resolve))
      }
    } finally {
      open.splice(open.indexOf(tell), 1)
    }
  }
  const { isKeptUp, onTop, readFolder, topOf } = createFolderReads(async (input: string, signal) => liveList(input, signal))
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  const options = {
    queryKey: ['folder'],
    queryFn: readFolder('/d'),
    // While a stream is kept up, a further reader finds the entry fresh and reads nothing. Without
    // one, the entry is stale at once, so a reader that is enabled again reads it anew.
    staleTime: ({ queryHash }: { queryHash: string }) => (isKeptUp(queryHash) ? Number.POSITIVE_INFINITY : 0),
  }
  clients.push(client)
  return {
    client,
    options,
    onTop,
    top: () => topOf(hashKey(options.queryKey)),
    open,
    reads: () => reads,
    becomes: (event: FolderPatch | FolderTopEvent) => void (now = event),
    // Reaches only streams that are already open, and does nothing if there are none, so a test
    // must wait for one first.
    tell: (event: Told) => open.forEach((tellOne) => tellOne(event)),
    follow: (enabled = true) => {
      const reader = new QueryObserver<FolderListing>(client, { ...options, enabled })
      const leave = reader.subscribe(() => {})
      return { leave, show: (isUp: boolean) => reader.setOptions({ ...options, enabled: isUp }) }
    },
    listed: () => {
      const folder = client.getQueryData<FolderListing>(options.queryKey)
      return folder?.kind === 'listing' ? (folder.entries as FileEntry[]).map(({ name, size }) => `${name} ${size}`).join() : folder?.kind
    },
  }
}
const clients: QueryClient[] = []
// Clearing a cache removes its entries, which ends the streams that still follow them.
afterEach(() => clients.splice(0).forEach((client) => client.clear()))

test('all readers of a folder share one reading and one stream, which ends when none of them is on screen', async () => {
  const { client, follow, listed, open, options, reads, tell } = computer()
  const one = follow()
  await vi.waitFor(() => expect(listed()).toBe('a 1'))
  const other = follow()
  tell(patch(file('b')))
  tell(patch(file('a', 2)))
  await vi.waitFor(() => expect(listed()).toBe('a 2,b 1'))
  expect([open.length, reads()]).toEqual([1, 1])
  one.show(false)
  // One enabled reader is left, so the stream still keeps the entry fresh, and a refetch of stale
  // entries finds nothing to read.
  await client.refetchQueries({ stale: true, queryKey: options.queryKey })
  expect([open.length, reads()]).toEqual([1, 1])
  other.leave()
  await vi.waitFor(() => expect(open).toHaveLength(0))
  expect(listed()).toBe('a 2,b 1')
})

test('a selected tab gets what changed while it was hidden, and continues from there', async () => {
  const { becomes, follow, listed, open, tell } = computer()
  const tab = follow()
  await vi.waitFor(() => expect(listed()).toBe('a 1'))
  tab.show(false)
  await vi.waitFor(() => expect(open).toHaveLength(0))
  // No stream is open now, so only a new reading can bring `c`.
  becomes(snapshot(file('c')))
  tab.show(true)
  await vi.waitFor(() => expect(listed()).toBe('c 1'))
  tell(patch(file('d')))
  await vi.waitFor(() => expect(listed()).toBe('c 1,d 1'))
  expect(open).toHaveLength(1)
})

test('a change directly after the folder is not lost', async () => {
  const { follow, listed, open, tell } = computer()
  follow()
  // Waits for the stream and not for the listing, so the change may come before the cache has
  // stored `a 1`. It must still win over that first result.
  await vi.waitFor(() => expect(open).toHaveLength(1))
  tell(patch(file('a', 2)))
  await vi.waitFor(() => expect(listed()).toBe('a 2'))
})

test('a reader that arrives or returns while the folder is being read follows it too', async () => {
  const { client, follow, listed, open, options, reads, tell } = computer()
  const ahead = client.prefetchQuery(options)
  const tab = follow()
  // The folder is still being read here, so hiding the tab must not end the reading.
  tab.show(false)
  tab.show(true)
  await ahead
  tell(patch(file('b')))
  await vi.waitFor(() => expect(listed()).toBe('a 1,b 1'))
  expect([open.length, reads()]).toEqual([1, 1])
})

test('the top of a very large folder arrives before the folder, and is replaced by it', async () => {
  const { becomes, follow, listed, onTop, tell, top } = computer()
  const told: unknown[] = []
  onTop(() => told.push(top()))
  const folder: ListedFolder = { ...head, entries: [file('a')] }
  becomes({ kind: 'top', folder })
  follow()
  await vi.waitFor(() => expect(told).toEqual([folder]))
  // The top is kept outside the cache, so readers have no data until the snapshot comes.
  expect(listed()).toBeUndefined()
  tell(snapshot(file('a'), file('b')))
  await vi.waitFor(() => expect(listed()).toBe('a 1,b 1'))
  await vi.waitFor(() => expect(top()).toBeUndefined())
})

// Nobody observes the entry, so the stream ends once the first result is stored, while the listing
// stays in the cache.
test('reading in advance leaves no stream', async () => {
  const { client, listed, open, options } = computer()
  await client.prefetchQuery(options)
  expect(listed()).toBe('a 1')
  await vi.waitFor(() => expect(open).toHaveLength(0))
})

test('a stream that starts with a change is not a folder', async () => {
  const { becomes, client, open, options } = computer()
  becomes(patch(file('a')))
  await expect(client.fetchQuery(options)).rejects.toThrow("A folder's live listing sent no folder first")
  await vi.waitFor(() => expect(open).toHaveLength(0))
})

// In the second case, `refused` replaces the listing, and the patch then has no listing to change.
// Both cases invalidate the entry, and since a reader is active, that starts the second reading.
test.each([
  ['breaks off', [new Error('lost')]],
  ['tells a change of a folder that may not be read', [refused, patch(file('b'))]],
])('a folder whose stream %s is read again', async (_, events) => {
  const { becomes, follow, listed, open, reads, tell } = computer()
  follow()
  await vi.waitFor(() => expect(listed()).toBe('a 1'))
  becomes(snapshot(file('z')))
  events.forEach(tell)
  await vi.waitFor(() => expect(listed()).toBe('z 1'))
  expect([open.length, reads()]).toEqual([1, 2])
})
