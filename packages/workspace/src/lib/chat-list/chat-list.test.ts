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
import { currentReading, refreshChatRow, startReading } from './live/reading.ts'
import type { ChatListChange, ChatListEvent } from './rows/chat-list-row.ts'
import { foldChatList } from './rows/fold-chat-list.ts'
import { writeChats } from './written-chats.fixture.ts'

let records: ChatRecords
let chats: ChatId[]
beforeAll(async () => {
  const rootDir = newFolder()
  chats = writeChats(path.join(rootDir, 'chats'), 500)
  ;({ records } = await openWorkspace({ rootDir }))
})

const rename = (id: ChatId, title: string) => saveMark(id, (row) => ({ ...row, title, titleSettledAt: new Date() }))

test('a rename among 500 chats reads one chat and sends one small change', async () => {
  const stop = new AbortController()
  const list = followChatList(stop.signal)
  const first = (await list.next()).value
  expect(first).toMatchObject({ kind: 'snapshot', rows: { length: 500 } })
  await pause(200)

  const read: string[] = []
  const original = records.read.bind(records)
  records.read = (id) => {
    read.push(id)
    return original(id)
  }
  await rename(chats[250], 'Boat trip')
  read.length = 0
  const at = await refreshChatRow(chats[250])
  const change = (await list.next()).value as ChatListChange
  expect(change).toMatchObject({ from: first!.rev, rev: at?.rev, removed: [], upserts: [{ id: chats[250], title: 'Boat trip' }] })
  expect(JSON.stringify(change).length).toBeLessThan(2_000)
  await pause(200)
  expect(read).toEqual([chats[250]])
  expect(currentReading()?.rev).toBe(at?.rev)

  const held = foldChatList(undefined, first!)
  const after = foldChatList(held, change)
  expect(after?.rows.filter((row, index) => row !== held?.rows[index])).toHaveLength(1)

  records.read = original
  // A reader that fell behind is sent the whole list, and what it goes on with follows that.
  await rename(chats[1], 'One')
  await refreshChatRow(chats[1])
  await rename(chats[2], 'Two')
  const last = await refreshChatRow(chats[2])
  const caughtUp = (await list.next()).value
  expect(caughtUp).toMatchObject({ kind: 'snapshot', rev: last?.rev, rows: { length: 500 } })
  stop.abort()
  expect(await list.next()).toEqual({ done: true, value: undefined })
})

test('a chat that could not be read for a moment comes back, and a reader who comes as a list ends gets the next', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { chatId } = await newChat()
  const read = vi.spyOn(records, 'read').mockImplementation(async () => Promise.reject(new Error('Too many open files')))
  const stop = new AbortController()
  currentReading()?.stop.abort()
  const list = followChatList(stop.signal)
  const first = (await list.next()).value
  expect(first).toMatchObject({ kind: 'snapshot', rows: { length: 500 } })
  read.mockRestore()
  vi.advanceTimersByTime(30_000)
  expect((await list.next()).value).toMatchObject({ from: first!.rev, upserts: [{ id: chatId }] })
  vi.useRealTimers()
  stop.abort()
})

test('a chat that takes long to read keeps no other from showing its change', async () => {
  const stop = new AbortController()
  const list = followChatList(stop.signal)
  await list.next()
  const slow = Promise.withResolvers<void>()
  const original = records.read.bind(records)
  const read = vi.spyOn(records, 'read').mockImplementation(async (id) => {
    if (id === chats[7]) await slow.promise
    return original(id)
  })
  const message = { message: { id: StoreId.newMessageId(), removed: false, sessionId: sessionOfChat(chats[7])! } }
  recordChanged(chats[7], 'session', message)
  await pause(100)
  await rename(chats[8], 'Quick')
  const changed = async () => ((await list.next()).value as ChatListChange).upserts
  expect(await changed()).toMatchObject([{ id: chats[8], title: 'Quick' }])
  await original(chats[7]).then(() => records.setting(chats[7], sessionOfChat(chats[7])!, { field: 'starred', value: true }))
  slow.resolve()
  expect(await changed()).toMatchObject([{ id: chats[7], starred: true }])
  read.mockRestore()
  stop.abort()
})

test('a chat that is made while the list is first read follows at once', async () => {
  currentReading()?.stop.abort()
  const stop = new AbortController()
  const list = followChatList(stop.signal)
  const idsIn = (event: ChatListEvent | void) => (event ? ('rows' in event ? event.rows : event.upserts).map(({ id }) => id) : [])
  const [first, { chatId }] = await Promise.all([list.next(), newChat()])
  const ids = idsIn(first.value)
  if (!ids.includes(chatId)) ids.push(...idsIn((await Promise.race([list.next(), pause(5_000)]))?.value))
  expect(ids).toContain(chatId)
  stop.abort()
})

test('a request never waits on a list that nobody reads any more', async () => {
  const { chatId } = await newChat()
  const reading = startReading()
  const asked = refreshChatRow(chatId)
  reading.stop.abort()
  expect(await asked).toBeUndefined()
  expect(await refreshChatRow(chatId)).toBeUndefined()
})
