/*
 * Tests how chat folders on disk become an index of chats and sessions, and how record changes
 * reach feeds and cached values. Each test starts with a new chats folder, where `folderOf` writes
 * logs directly. Warnings and published changes are collected in arrays, so a test can check what
 * was reported as well as what was returned. The mode in `indexing` and the withheld chats outlive
 * a single test, so tests that change them set them back.
 */
import { mkdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type * as foundFiles from '../files/found-files.ts'
import { host, installWorkspaceHost } from '../host.ts'
import { ChatIdSchema, type ChatId } from '../ids/folder-name.ts'
import { StoreId, type SessionId } from '../ids/store-id.ts'
import { headerOf, linesOf, message, newFolder, session } from '../records/chat-records.fixture.ts'
import type { NewRecord } from '../records/format/record-schemas.ts'
import { logFileName } from '../records/format/record-file-names.ts'
import type { RecordChange } from '../topics.ts'
import { writeChats } from '../chat-list/written-chats.fixture.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../workspace-config.ts'
import { cacheByChatGeneration } from './by-generation.ts'
import {
  addChat,
  allChatsFound,
  chatOfSession,
  forgetChat,
  hasFoundAllChats,
  indexing,
  listChatIds,
  loadChatIndex,
  readChatIndex,
  readWhenHere,
  resolveChat,
  sessionOfChat,
  withholdChats,
} from './chat-index.ts'
import { ARRIVING_MS, NOT_HERE_YET, sessionIn, sessionInNow } from './own-session.ts'
import { recordChanged, recordChanges } from './record-changes.ts'

/** On Linux, no file exists by name only. Here, files with the time 0 count as such. */
vi.mock('../files/found-files.ts', async (original) => ({
  ...(await original<typeof foundFiles>()),
  keptByNameOnly: ({ mtimeMs }: { mtimeMs: number }) => mtimeMs === 0,
}))
const evict = (file: string) => utimesSync(file, 0, 0)

let root: string
let warnings: string[]
let heard: RecordChange[]
beforeEach(() => {
  root = newFolder()
  warnings = []
  heard = []
  setWorkspaceConfig({ chatsDir: root } as WorkspaceConfig)
  installWorkspaceHost({ logger: { ...host.logger, warn: (text) => warnings.push(String(text)) } })
  const stop = host.publisher.subscribe('record.changed', (change) => heard.push(change))
  return stop
})

/**
 * The order of creation matters: the cases below expect the first id to count as the older one.
 */
const [older, newer] = [StoreId.newSessionId(), StoreId.newSessionId()]
const idOf = (name: string) => ChatIdSchema.parse(name)
type Log = { id?: SessionId; parent?: SessionId; header?: NewRecord; name?: (name: string) => string; isEvicted?: boolean }

/** Creates a chat's folder with these logs, and with a `settings.json` if given. */
function folderOf(name: string, logs: readonly Log[], settings?: string) {
  const folder = path.join(root, name)
  mkdirSync(folder, { recursive: true })
  for (const { header, id = older, isEvicted, name: named = (own: string) => own, parent } of logs) {
    const wanted = { ...headerOf(undefined, id), ...(parent && { parent }) }
    // The name comes from `id` even if `header` replaces the first record, so a log without a
    // header still has its session's file name.
    const file = path.join(folder, named(logFileName(id, wanted.device)))
    writeFileSync(file, linesOf([header ?? session(wanted)]))
    // This has to follow the write, which would set the file's time to now again.
    if (isEvicted) evict(file)
  }
  if (settings !== undefined) writeFileSync(path.join(folder, 'settings.json'), settings)
  return folder
}

// A log with a parent belongs to a task: with `older` under `newer`, the answer is `newer`,
// although `older` was created first. NOT_HERE_YET means that a file still to come could decide
// the answer, while undefined means that the folder names no session.
test.each<[string, readonly Log[], string | undefined, SessionId | typeof NOT_HERE_YET | undefined]>([
  ['its only session', [{}], undefined, older],
  ['the oldest that is no task', [{ parent: newer }, { id: newer }], undefined, newer],
  ['the one that only a copy of a log names', [{ name: (name) => name.replace('.jsonl', ' 2.jsonl') }], undefined, older],
  ['the one that old settings name', [], JSON.stringify({ chatSessionId: newer }), newer],
  ['none by damaged settings', [], '{"chatSessionId":', undefined],
  ['the one whose log has lost its header', [{ header: message(older) }], undefined, older],
  ['none without a header if another has one', [{ header: message(older) }, { id: newer }], undefined, newer],
  ['the one without a header whose task has one', [{ header: message(older) }, { id: newer, parent: older }], undefined, older],
  ['not known before more than tasks have come', [{ id: newer, parent: older }], undefined, NOT_HERE_YET],
  [
    'the one whose header is longer than is read',
    [{ header: session({ ...headerOf(undefined, older), startedAs: 'a'.repeat(20_000) }) }],
    undefined,
    older,
  ],
  ['not known before the older log has come', [{ isEvicted: true }, { id: newer }], undefined, NOT_HERE_YET],
  ['known by the log that has come', [{ isEvicted: true }, {}], undefined, older],
])('the chat’s own session: %s', async (_, logs, settings, expected) => {
  const folder = folderOf('a', logs, settings)
  expect(await sessionIn(folder, 'pass')).toBe(expected)
  expect(sessionInNow(folder)).toBe(expected)
})

test('a log’s first line is awaited while it arrives, and given up after a minute', async () => {
  const folder = folderOf('arriving', [])
  const file = path.join(folder, logFileName(newer, headerOf().device))
  const bytes = linesOf([session(headerOf(undefined, newer)), message(newer)])
  // Three states of an unfinished file: empty, cut off after 50 bytes, and at full length with its
  // first 50 bytes still zero. The first line can't be read in any of them, so the answer has to
  // stay open.
  for (const part of [Buffer.alloc(0), bytes.subarray(0, 50), Buffer.concat([Buffer.alloc(50), bytes.subarray(50)])]) {
    writeFileSync(file, part)
    expect([await sessionIn(folder, 'pass'), sessionInNow(folder)]).toEqual([NOT_HERE_YET, NOT_HERE_YET])
  }
  // The file stays as it is and only the clock moves, to one second past the limit. Timers stay
  // real.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + ARRIVING_MS + 1000 })
  try {
    expect([await sessionIn(folder, 'pass'), sessionInNow(folder)]).toEqual([newer, newer])
  } finally {
    vi.useRealTimers()
  }
})

test('a chat whose files were locked while the index was read is listed once they can be read', async () => {
  folderOf('held', [])
  // Timers stand still until the log has been written, so no second attempt can happen before the
  // list is checked as empty.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  try {
    await loadChatIndex()
    await allChatsFound()
    expect(listChatIds()).toEqual([])
    folderOf('held', [{}])
    vi.runAllTimers()
  } finally {
    vi.useRealTimers()
  }
  await vi.waitFor(() => expect(listChatIds()).toEqual(['held']))
  expect(heard).toEqual([{ id: 'held', kind: 'session' }])
})

test('the index contains every chat whose session can be determined, and reports the folders that it skips', async () => {
  expect(() => readChatIndex()).toThrow(`The chat index of ${root} was asked for before loadChatIndex read it`)
  const known = idOf('known')
  const late = idOf('late')
  folderOf(known, [{}])
  folderOf('No chat', [{}])
  folderOf('empty', [])
  folderOf('held-back', [{}])
  folderOf(late, [{ id: newer, isEvicted: true }])
  symlinkSync(path.join(root, known), path.join(root, 'link'))
  withholdChats(['held-back'])
  await loadChatIndex()
  // Only two of the folders left out are reported, in either order: `No chat` has a good log but
  // its name is no chat id, and `empty` has no log. The withheld chat, the link and the chat whose
  // file isn't here yet cause no warning.
  expect(warnings).toEqual([expect.stringMatching(/^Skipping chat folders with no session: (No chat, empty|empty, No chat)$/)])
  expect(listChatIds()).toEqual([known])
  expect([sessionOfChat(known), chatOfSession(older)]).toEqual([older, known])
  // Files that a sync service hasn't downloaded yet are read once they are here.
  readWhenHere(readChatIndex(), path.join(root, late))
  await vi.waitFor(() => expect(listChatIds()).toEqual([known, late]))
  expect(heard).toEqual([{ id: late, kind: 'session' }])

  const appeared = idOf('appeared')
  // The last id has no folder yet. This miss must not be remembered, because the same id is found
  // below without loading the index again.
  expect([resolveChat('held-back'), resolveChat('link'), resolveChat(appeared)]).toEqual([undefined, undefined, undefined])
  folderOf(appeared, [{}])
  expect(resolveChat(appeared)).toBe(appeared)
  forgetChat(known)
  expect(listChatIds()).toEqual([late, appeared])
  withholdChats([])
})

test('any of thousands of chats is found at once, and a deleted one stays away', async () => {
  const [first, second] = writeChats(root, 1000)
  void loadChatIndex()
  indexing.unread = 'empty'
  // Each round yields to the event loop so that loading can proceed, until there are chats that
  // are known but unread.
  while (!readChatIndex().unread.size) await new Promise(setImmediate)
  indexing.unread = 'refuse'
  expect(sessionOfChat(first)).toBeDefined()
  // The chat is forgotten in the middle of loading, as the next check confirms. Loading must not
  // add it again from its folder, so 999 of the 1000 remain.
  forgetChat(second)
  expect(hasFoundAllChats()).toBe(false)
  await allChatsFound()
  expect([hasFoundAllChats(), listChatIds().length, listChatIds().includes(second)]).toEqual([true, 999, false])
})

test('if the copy of a chat’s folder is deleted, its session still belongs to the chat', async () => {
  // Both folders name the same session, so it has to lead to `a` once the copy is forgotten.
  for (const name of ['a', 'a-copy']) folderOf(name, [{}])
  await loadChatIndex()
  for (const [gone, left] of [
    ['a-copy', 'a'],
    ['a', undefined],
  ] as const) {
    forgetChat(idOf(gone))
    expect(chatOfSession(older)).toBe(left)
  }
})

test('an id that could lead outside the folder is never searched for', async () => {
  // This folder has a good log, so a lookup that followed one of the paths below could find a chat
  // there.
  const outside = folderOf('outside', [{}])
  const chats = path.join(root, 'chats')
  mkdirSync(chats)
  await loadChatIndex(chats)
  setWorkspaceConfig({ chatsDir: chats } as WorkspaceConfig)
  expect(['../outside', outside, '..', '.', '', 'a/../../outside'].map(resolveChat)).toEqual(Array(6).fill(undefined))
})

test('a program that looks up one chat and ends reads the index at that moment', () => {
  const id = idOf('a')
  folderOf(id, [{}])
  // With `empty`, an index that hasn't been loaded counts as having no chats, although the folder
  // is there. With `read`, the same call reads it synchronously.
  indexing.unread = 'empty'
  expect(listChatIds()).toEqual([])
  indexing.unread = 'read'
  expect(listChatIds()).toEqual([id])
  indexing.unread = 'refuse'
})

const [chatA, chatB] = [idOf('chat-a'), idOf('chat-b')]

test('a feed collects changes until they are requested, and loses nothing in between', async () => {
  const closing = new AbortController()
  // The six changes below become three entries, in the order in which each chat and kind first
  // came; `keep` drops the settings. A merged entry is live only if all its changes were: one of
  // chat-a's session changes wasn't, both of chat-b's were.
  const feed = recordChanges({ signal: closing.signal, keep: ({ kind }) => kind !== 'settings' })
  recordChanged(chatA, 'session')
  recordChanged(chatB, 'session', { live: true })
  recordChanged(chatA, 'settings')
  recordChanged(chatA, 'agent')
  recordChanged(chatA, 'session', { live: true })
  recordChanged(chatB, 'session', { live: true })
  expect((await feed.next()).value).toEqual([
    { id: chatA, kind: 'session' },
    { id: chatB, kind: 'session', live: true },
    { id: chatA, kind: 'agent' },
  ])
  const next = feed.next()
  recordChanged(chatB, 'agent')
  expect((await next).value).toEqual([{ id: chatB, kind: 'agent' }])
  const last = feed.next()
  recordChanged(chatB, 'agent')
  // The abort comes before the waiting request can resume, so the feed ends without delivering the
  // last change. A second abort has no effect.
  closing.abort()
  closing.abort()
  expect((await last).done).toBe(true)
  expect((await recordChanges({ signal: closing.signal }).next()).done).toBe(true)
})

test('a value computed from a session is shared until something that it uses changes', async () => {
  await loadChatIndex()
  addChat(chatA, older)
  let runs = 0
  const cached = cacheByChatGeneration<number>({ keepWhen: (value) => value !== 3 })
  // Each computation returns the next number, so a repeated number comes from the cache.
  // `meanwhile` runs during the computation.
  const read = (id: SessionId, meanwhile = () => {}) =>
    cached(chatA, id, async () => {
      meanwhile()
      return ++runs
    })
  const change = (sessionId: SessionId, live?: true) => () =>
    recordChanged(chatA, 'session', { message: { id: StoreId.newMessageId(), sessionId, removed: false }, ...(live && { live }) })
  expect(await Promise.all([read(older), read(older)])).toEqual([1, 1])
  change(newer)()
  change(older, true)()
  expect(await read(older)).toBe(1)
  // A task reads its chat's own session too.
  expect(await read(newer)).toBe(2)
  // `older` is the chat's own session, so this also discards the 2 kept for `newer`. The 3 that
  // follows is turned down by `keepWhen`, so the second read computes 4.
  change(older)()
  expect([await read(newer), await read(newer)]).toEqual([3, 4])
  // The change arrives while 5 is being computed. The caller still gets 5, but it isn't kept, and
  // the next read computes 6.
  expect(await read(older, change(older))).toBe(5)
  expect(await read(older)).toBe(6)
  const failing = cached(chatB as ChatId, older, () => Promise.reject(new Error('no')))
  await expect(failing).rejects.toThrow('no')
  expect(await cached(chatB, older, () => Promise.resolve(7))).toBe(7)
})
