/*
 * Checks the live chat list on a workspace of 500 written chats: one change costs one read and one
 * small event, missed events are merged, and a failed or slow read doesn't hold up other chats.
 * Most tests follow the list, fold its events into a held list and compare revisions. The
 * workspace, its records and the current reading are shared between tests, so followers are
 * aborted and `records.read` is put back at the end, and a test that needs a fresh reading aborts
 * the current one first.
 */
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { beforeAll, expect, test, vi } from 'vitest'
import { saveMark } from '../chats/marks.ts'
import { sessionOfChat } from '../chats/chat-index.ts'
import { recordChanged } from '../chats/record-changes.ts'
import { newChat, openWorkspace } from '../chats/open-workspace.fixture.ts'
import type { ChatId } from '../ids/folder-name.ts'
import { StoreId } from '../ids/store-id.ts'
import { newFolder } from '../records/chat-records.fixture.ts'
import type { ChatRecords } from '../records/write/chat-records.ts'
import { followChatList } from './live/follow-chat-list.ts'
import { FIRST_PART } from './live/reading-state.ts'
import { currentReading, refreshChatRow, startReading } from './live/reading.ts'
import type { ChatListChange, HeldChatList } from './rows/chat-list-row.ts'
import { foldChatList } from './rows/fold-chat-list.ts'
import { writeChats } from './written-chats.fixture.ts'

/**
 * The list reads through this same object, so replacing its `read` in a test reaches the code
 * under test.
 */
let records: ChatRecords
let chats: ChatId[]
beforeAll(async () => {
  const rootDir = newFolder()
  chats = writeChats(path.join(rootDir, 'chats'), 500)
  ;({ records } = await openWorkspace({ rootDir }))
})

/** Reads a list until it is complete. On a busy computer, a chat that takes long to read comes after the others. */
async function wholeList(list: ReturnType<typeof followChatList>): Promise<HeldChatList> {
  let held = foldChatList(undefined, (await list.next()).value!)!
  // If fewer than 500 chats can be read, this waits until the test times out.
  while (held.hasMore || held.rows.length < chats.length) held = foldChatList(held, (await list.next()).value!)!
  return held
}

const rename = (id: ChatId, title: string) => saveMark(id, (row) => ({ ...row, title, titleSettledAt: new Date() }))

test('renaming one of 500 chats reads one chat and sends one small change', async () => {
  const stop = new AbortController()
  const list = followChatList(stop.signal)
  const held = await wholeList(list)
  expect(held.rows).toHaveLength(500)
  // Lets work left over from the first listing finish, so that it isn't counted below.
  await pause(200)

  const read: string[] = []
  const original = records.read.bind(records)
  records.read = (id) => {
    read.push(id)
    return original(id)
  }
  await rename(chats[250], 'Boat trip')
  // Forgets the reads made by the rename itself; only those for the list should count.
  read.length = 0
  const at = await refreshChatRow(chats[250])
  const change = (await list.next()).value as ChatListChange
  expect(change).toMatchObject({ from: held.rev, rev: at?.rev, removed: [], upserts: [{ id: chats[250], title: 'Boat trip' }] })
  expect(JSON.stringify(change).length).toBeLessThan(2_000)
  // A second read or revision, set off by the rename's own notice, would show up in this time.
  await pause(200)
  expect(read).toEqual([chats[250]])
  expect(currentReading()?.rev).toBe(at?.rev)

  const after = foldChatList(held, change)
  // Compares by identity and position: folding has to reuse the objects of unchanged rows, and the
  // renamed chat has to keep its place.
  expect(after?.rows.filter((row, index) => row !== held.rows[index])).toHaveLength(1)

  records.read = original
  // A slow reader gets everything that it missed at once.
  await rename(chats[1], 'One')
  await refreshChatRow(chats[1])
  await rename(chats[2], 'Two')
  const last = await refreshChatRow(chats[2])
  const caughtUp = (await list.next()).value as ChatListChange
  // The follower last saw `at.rev`, so one event spans both renames instead of arriving as two.
  expect(caughtUp).toMatchObject({ from: at?.rev, rev: last?.rev })
  expect(caughtUp.upserts.map(({ title }) => title).toSorted()).toEqual(['One', 'Two'])
  stop.abort()
  expect(await list.next()).toEqual({ done: true, value: undefined })
})

test('a chat that could not be read for a moment comes back, and a new reader of an ending list gets the next one', async () => {
  // Only these two are faked, so that a retry can be brought forward while dates and file access
  // work as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { chatId } = await newChat()
  const read = vi.spyOn(records, 'read').mockImplementation(async () => Promise.reject(new Error('Too many open files')))
  const stop = new AbortController()
  // Ends the reading right before following, so the follower has to get a new one rather than the
  // one that is ending.
  currentReading()?.stop.abort()
  const list = followChatList(stop.signal)
  const held = await wholeList(list)
  // Every read fails now, yet the 500 chats are listed because their digests are still cached from
  // before. Only the new chat is missing.
  expect(held.rows).toHaveLength(500)
  read.mockRestore()
  vi.advanceTimersByTime(30_000)
  expect((await list.next()).value).toMatchObject({ from: held.rev, upserts: [{ id: chatId }] })
  vi.useRealTimers()
  stop.abort()
})

test('a chat that takes long to read does not delay other chats’ changes', async () => {
  const stop = new AbortController()
  const list = followChatList(stop.signal)
  await wholeList(list)
  const slow = Promise.withResolvers<void>()
  const original = records.read.bind(records)
  const read = vi.spyOn(records, 'read').mockImplementation(async (id) => {
    if (id === chats[7]) await slow.promise
    return original(id)
  })
  const message = { message: { id: StoreId.newMessageId(), removed: false, sessionId: sessionOfChat(chats[7])! } }
  // Announces a message without writing one, which makes the list read this chat and get stuck on
  // `slow`.
  recordChanged(chats[7], 'session', message)
  await pause(100)
  await rename(chats[8], 'Quick')
  const changed = async () => ((await list.next()).value as ChatListChange).upserts
  expect(await changed()).toMatchObject([{ id: chats[8], title: 'Quick' }])
  // Stars the chat through the original `read` while the list's own read is still held. That read
  // only starts after `resolve`, so it finds the star.
  await original(chats[7]).then(() => records.setting(chats[7], sessionOfChat(chats[7])!, { field: 'starred', value: true }))
  slow.resolve()
  expect(await changed()).toMatchObject([{ id: chats[7], starred: true }])
  read.mockRestore()
  stop.abort()
})

test('the newest chats come first, and a chat that is created or changed in the meantime is not lost', async () => {
  currentReading()?.stop.abort()
  const old = chats[3]
  const stop = new AbortController()
  const list = followChatList(stop.signal)
  // Creates the chat while the first part is being read, so it may miss the listing and has to
  // arrive as a change.
  const [{ value: first }, { chatId }] = await Promise.all([list.next(), newChat()])
  let held = foldChatList(undefined, first!)!
  expect(held).toMatchObject({ hasMore: true, rows: { length: FIRST_PART } })
  const asked = saveMark(old, (row) => ({ ...row, starredAt: new Date() })).then(() => refreshChatRow(old))
  const rowOf = (id: ChatId) => held.rows.find((row) => row.id === id)
  const ends = Date.now() + 5_000
  while ((held.hasMore || !rowOf(chatId) || !rowOf(old)?.starred) && Date.now() < ends)
    held = foldChatList(held, (await list.next()).value!)!
  // `hasMore` is absent, not false, once the list is complete.
  expect([held.hasMore, rowOf(chatId)?.id, rowOf(old)?.starred]).toEqual([undefined, chatId, true])
  // The revision given to the caller must already be contained in what the follower holds.
  expect((await asked)?.rev).toBeLessThanOrEqual(held.rev)
  stop.abort()
})

test('a request never waits for a list that nobody reads any more', async () => {
  const { chatId } = await newChat()
  const reading = startReading()
  const asked = refreshChatRow(chatId)
  // Ends the reading while the request is still open. The request has to resolve to undefined
  // instead of hanging, and so does one made afterwards.
  reading.stop.abort()
  expect(await asked).toBeUndefined()
  expect(await refreshChatRow(chatId)).toBeUndefined()
})
