/*
 * Feeds hand-made events into the chat list under a fake clock and checks which rows the query
 * then shows. Clicks and events meet in state kept per query client, so a new client starts empty.
 * The query changes only when `show` runs, which is why the helper calls it after taking each
 * event. The last test leaves that to the real follower, behind a query observer.
 */
import { QueryClient, QueryObserver } from '@tanstack/react-query'
import type { ChatListEvent, ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CHAT_LIST_KEY, chatListed, chatListState, LISTED_WAIT_MS, paintChatRow, show, takeChatListEvent } from './chat-list-state.ts'
import { followChatList } from './follow-chat-list.ts'
import { shareChatList } from './share-chat-list.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const row = (id: string, more: Partial<ChatListRow> = {}) =>
  ({ id, sessionId: `ses_${id}`, title: id, archived: false, ...more }) as ChatListRow
const [a, b] = ['a', 'b'] as ChatId[]
const snapshot = (rev: number, rows: ChatListRow[], epoch = 'one'): ChatListEvent => ({ kind: 'snapshot', epoch, rev, rows })
const change = (rev: number, upserts: ChatListRow[]): ChatListEvent => ({
  kind: 'change',
  epoch: 'one',
  from: rev - 1,
  rev,
  removed: [],
  upserts,
})

function openList() {
  const client = new QueryClient()
  const take = (event: ChatListEvent) => {
    expect(takeChatListEvent(chatListState(client), event)).toBe(true)
    show(client)
  }
  take(snapshot(1, [row('a', { project: 'p' }), row('b')]))
  return { client, take, rows: () => client.getQueryData<ChatListRow[]>(CHAT_LIST_KEY)! }
}

test('a click is shown until the list contains its result, whatever arrives from before', () => {
  const { client, rows, take } = openList()
  // The undefined `project` overrides the 'p' from the snapshot.
  const archiving = paintChatRow(client, a, { archived: true, project: undefined })
  const naming = paintChatRow(client, a, { title: 'Typed' })
  paintChatRow(client, b, 'gone')
  expect(rows()).toEqual([{ id: 'a', sessionId: 'ses_a', title: 'Typed', archived: true }])
  // This row doesn't contain the click, but the request is still unanswered, so the change is laid
  // over it.
  take(change(2, [row('a', { latest: { at: 1, kind: 'reply', text: 'Old news' } })]))
  expect(rows()[0].archived).toBe(true)
  archiving.landed({ epoch: 'one', rev: 3 })
  naming.failed()
  expect(rows()[0]).toMatchObject({ archived: true, title: 'a' })
  take(change(3, [row('a', { archived: true, title: 'Elsewhere' })]))
  // Revision 3 met the answer and dropped the change, so this unarchiving shows. A leftover change
  // would still say true.
  take(change(4, [row('a', { archived: false })]))
  expect(rows()[0].archived).toBe(false)
})

test('a click during one run of the list never survives the next', async () => {
  const { client, rows, take } = openList()
  // One change is confirmed by a run that this window hasn't read yet, the other by one that it will never read.
  paintChatRow(client, a, { archived: true }).landed({ epoch: 'two', rev: 9 })
  paintChatRow(client, b, { archived: true }).landed({ epoch: 'unseen', rev: 9 })
  expect(rows().map(({ archived }) => archived)).toEqual([true, true])
  // The list is now in run 'two', but at revision 8 of 9, so a's change stays. Run 'unseen' can't
  // be compared, but the list has left the run it had at the answer, so b's change goes.
  take(snapshot(8, [row('a'), row('b')], 'two'))
  expect(rows().map(({ archived }) => archived)).toEqual([true, false])
  take(snapshot(9, [row('a'), row('b')], 'two'))
  expect(rows().map(({ archived }) => archived)).toEqual([false, false])
  // The window has already moved on from run 'one', so revision 500 isn't compared and the change
  // goes at once.
  paintChatRow(client, a, { archived: true }).landed({ epoch: 'one', rev: 500 })
  expect(rows()[0].archived).toBe(false)

  await chatListed(client, undefined)
  // The list stays at revision 9, so only the timeout ends this wait.
  const waiting = chatListed(client, { epoch: 'two', rev: 10 })
  await vi.advanceTimersByTimeAsync(LISTED_WAIT_MS)
  await waiting
})

test('adding or removing a chat does not change the rows of the others', () => {
  const before = Array.from({ length: 10 }, (_, index) => row(`${index}`, { holds: { apps: [], files: ['x'], sites: [] } }))
  // The clone makes every row a new object, so the identity check in `includes` passes only if the
  // old rows are reused.
  const after = shareChatList(before, structuredClone(before.toSpliced(1, 1))) as ChatListRow[]
  expect(after.every((one) => before.includes(one))).toBe(true)
  expect(shareChatList(before, structuredClone(before))).toBe(before)
})

test('the list is read again after failures, less and less often, and at once if a change was missed', async () => {
  const client = new QueryClient()
  const reads: number[] = []
  let events: ChatListEvent[] = []
  const read = async () => {
    reads.push(Date.now())
    // Events go to one read only. Later reads get none and simply fail.
    const sent = events
    events = []
    return (async function* () {
      yield* sent
      throw new Error('The port closed')
    })()
  }
  const observer = new QueryObserver(client, { queryKey: CHAT_LIST_KEY, queryFn: ({ signal }) => followChatList(client, read, signal) })
  const leave = observer.subscribe(() => {})
  // Reads fall at 0, 1, 3, 7, 15, 31 and 61 seconds: the sixth pause would be 32 seconds, but is
  // capped at 30.
  await vi.advanceTimersByTimeAsync(61_000)
  const waits = reads.slice(1).map((at, index) => Math.round((at - reads[index]) / 1_000))
  expect(waits).toEqual([1, 2, 4, 8, 16, 30])

  // The last change doesn't match the list, so the next read follows without a pause.
  events = [snapshot(1, [row('a')]), change(3, [row('a')])]
  // The next read comes at 91 seconds. Its snapshot resets the count of failures, so the pause
  // after the following failed read is one second again.
  reads.length = 0
  await vi.advanceTimersByTimeAsync(31_000)
  expect(reads[1] - reads[0]).toBe(0)
  expect(reads[2] - reads[1]).toBe(1_000)
  // Losing its last subscriber aborts the query's signal, which also ends a pause in progress.
  leave()
  const count = reads.length
  await vi.advanceTimersByTimeAsync(120_000)
  expect(reads).toHaveLength(count)
  expect(client.getQueryData(CHAT_LIST_KEY)).toHaveLength(1)
})
