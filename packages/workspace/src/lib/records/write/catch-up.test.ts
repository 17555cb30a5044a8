import { appendFileSync, chmodSync, copyFileSync, mkdirSync, readdirSync, readFileSync, rmSync, truncateSync } from 'node:fs'
import path from 'node:path'
import { encodeTime } from 'ulid'
import { beforeEach, expect, test, vi } from 'vitest'
import { StoreId, type MessageId, type SessionId } from '../../ids/store-id.ts'
import { chat } from '../chat-records.fixture.ts'
import type * as foldFolder from '../fold/fold-folder.ts'
import { logFileName } from '../format/record-file-names.ts'
import { call, createComputer, idsOf, linesIn, messageOf, metadataOf, startedSession, textsOf, words } from './records.fixture.ts'

/** A file that is listed but can't be read. */
const unreadable: string[] = []
vi.mock('../fold/fold-folder.ts', async (original) => {
  const actual = await original<typeof foldFolder>()
  return { ...actual, recordFilesIn: async (folder: string) => [...(await actual.recordFilesIn(folder)), ...unreadable] }
})

type Computer = ReturnType<typeof createComputer>
let session: SessionId
let ann: Computer
let ben: Computer
beforeEach(async () => {
  session = StoreId.newSessionId()
  ann = createComputer({ fsync: false })
  ben = createComputer({ fsync: false })
  await startedSession(ann.records, session)
  await say(ann, 'Ann 1')
  await bring(ann, ben)
})

const say = ({ records }: Computer, text: string) =>
  records.appendMessageWithParts(chat, messageOf(session, [text], 'user', records.orderOf(chat)))
const logOf = ({ device }: Computer, generation = 1) => logFileName(session, device, generation)

async function bring(from: Computer, to: Computer) {
  mkdirSync(to.dir, { recursive: true })
  for (const name of readdirSync(from.dir).filter((each) => each.includes(from.device))) {
    copyFileSync(path.join(from.dir, name), path.join(to.dir, name))
  }
  await to.records.catchUp(chat)
}

const isForked = async ({ records }: Computer) => (await records.read(chat)).chat.sessions[0].forked

test('computers that write alternately create no fork, and those that write at the same time do', async () => {
  for (const turn of [2, 3]) {
    await say(ben, `Ben ${turn}`)
    await bring(ben, ann)
    await say(ann, `Ann ${turn}`)
    await bring(ann, ben)
  }
  expect(await textsOf(ben.records, session)).toEqual([['Ann 1'], ['Ben 2'], ['Ann 2'], ['Ben 3'], ['Ann 3']])
  expect([await isForked(ann), await isForked(ben)]).toEqual([false, false])
  await Promise.all([say(ann, 'Ann 4'), say(ben, 'Ben 4')])
  await Promise.all([bring(ann, ben), bring(ben, ann)])
  expect([await isForked(ann), await isForked(ben)]).toEqual([true, true])
})

test('a log is continued after writes that were requested before other logs were read', async () => {
  await say(ben, 'Ben 1')
  await bring(ben, ann)
  const written = ['a', 'b', 'c'].map((text) => say(ann, text))
  await Promise.all(written)
  const [header, ...lines] = linesIn(path.join(ann.dir, logOf(ann, 2)))
  expect(header).toMatchObject({ continues: { [ann.device]: 2, [ben.device]: 2 } })
  expect(lines).toHaveLength(6)
})

test('a line is used once the rest of it has arrived', async () => {
  await say(ann, 'Ann 2')
  const bytes = readFileSync(path.join(ann.dir, logOf(ann)))
  const there = path.join(ben.dir, logOf(ann))
  const known = readFileSync(there).length
  appendFileSync(there, bytes.subarray(known, -5))
  await ben.records.catchUp(chat)
  expect(await textsOf(ben.records, session)).toEqual([['Ann 1']])
  appendFileSync(there, bytes.subarray(-5))
  await ben.records.catchUp(chat)
  expect(await textsOf(ben.records, session)).toEqual([['Ann 1'], ['Ann 2']])
})

test('after a file was replaced by an older version, the chat follows the files, with everything written in the meantime', async () => {
  await say(ben, 'Ben 1')
  const there = path.join(ben.dir, logOf(ann))
  truncateSync(there, readFileSync(there).indexOf('\n') + 1)
  const written = ['Ben 2', 'Ben 3'].map((text) => say(ben, text))
  await Promise.all([ben.records.catchUp(chat), ...written])
  await say(ben, 'Ben 4')
  const own = [['Ben 1'], ['Ben 2'], ['Ben 3'], ['Ben 4']]
  expect(await textsOf(ben.records, session)).toEqual(own)
  await bring(ann, ben)
  expect(await textsOf(ben.records, session)).toEqual([['Ann 1'], ...own])
})

test('a log that lost its end in a power failure is read correctly, although it has grown since', async () => {
  const log = path.join(ann.dir, logOf(ann))
  const { length } = readFileSync(log)
  await say(ann, 'Ann 2')
  await bring(ann, ben)
  truncateSync(log, length)
  ann.records = ann.open()
  await say(ann, 'Ann 3, a little longer')
  await say(ann, 'Ann 4')
  await bring(ann, ben)
  expect(await textsOf(ben.records, session)).toEqual([['Ann 1'], ['Ann 3, a little longer'], ['Ann 4']])
})

test('a chat lacks nothing because a power failure left zeros at the end of its files, neither there nor elsewhere', async () => {
  const star = (value: boolean) => ann.records.setting(chat, session, { field: 'starred', value })
  await star(true)
  await ann.records.dispose()
  for (const name of readdirSync(ann.dir)) appendFileSync(path.join(ann.dir, name), Buffer.alloc(160))
  ann.records = ann.open()
  expect(await textsOf(ann.records, session)).toEqual([['Ann 1']])
  expect(await ann.records.lacking(chat)).toEqual([])
  await bring(ann, ben)
  await say(ann, 'Ann 2')
  await star(false)
  await bring(ann, ben)
  for (const records of [ann.records, ann.open(), ben.records, ben.open()]) {
    expect(await textsOf(records, session)).toEqual([['Ann 1'], ['Ann 2']])
    expect((await records.read(chat)).chat.sessions[0].settings.starred?.value).toBe(false)
    expect(await records.lacking(chat)).toEqual([])
  }
})

test('the records of a missing file are kept, even if another file was replaced by an older version', async () => {
  const cat = createComputer({ fsync: false })
  await bring(ann, cat)
  await say(cat, 'Cat')
  await bring(cat, ben)
  const all = [['Ann 1'], ['Cat']]
  expect(await textsOf(ben.records, session)).toEqual(all)
  rmSync(path.join(ben.dir, logOf(cat)))
  await ben.records.catchUp(chat)
  expect(await textsOf(ben.records, session)).toEqual(all)
  truncateSync(path.join(ben.dir, logOf(ann)), 400)
  await ben.records.catchUp(chat)
  expect((await textsOf(ben.records, session)).flat()).toContain('Cat')
  await bring(ann, ben)
  expect(await textsOf(ben.records, session)).toEqual(all)
})

test('a file that can’t be read neither hides the others nor leaves a false fork behind', async () => {
  await say(ben, 'Ben 1')
  // A folder in place of a file that comes later in the list.
  const broken = logFileName(StoreId.newSessionId(), ben.device)
  mkdirSync(path.join(ann.dir, broken))
  unreadable.push(broken)
  await bring(ben, ann)
  expect(await textsOf(ann.open(), session)).toEqual([['Ann 1'], ['Ben 1']])
  expect(ann.records.lackingFiles()).toEqual([chat])
  unreadable.length = 0
  await say(ann, 'Ann 2')
  expect(await textsOf(ann.records, session)).toEqual([['Ann 1'], ['Ben 1'], ['Ann 2']])
  expect(await isForked(ann)).toBe(false)
})

test('a locked log only costs what is in it, until it can be read', async () => {
  await say(ben, 'Ben 1')
  await bring(ben, ann)
  for (const locked of [ann, ben]) {
    const file = path.join(ann.dir, logOf(locked))
    chmodSync(file, 0)
    const records = ann.open()
    expect(await textsOf(records, session)).toEqual(locked === ann ? [['Ben 1']] : [['Ann 1']])
    expect(await records.lacking(chat)).toEqual([{ device: locked.device, why: 'unreadable' }])
    chmodSync(file, 0o600)
    await records.catchUp(chat)
    expect(await textsOf(records, session)).toEqual([['Ann 1'], ['Ben 1']])
    expect([records.lackingFiles(), await records.lacking(chat)]).toEqual([[], []])
  }
})

test('a chat says whose messages have not arrived, as long as others have read them', async () => {
  await say(ben, 'Ben 1')
  const cat = createComputer({ fsync: false })
  await bring(ben, cat)
  expect(await textsOf(cat.records, session)).toEqual([['Ben 1']])
  expect(await cat.records.lacking(chat)).toEqual([{ device: ann.device, why: 'late' }])
  await bring(ann, cat)
  expect(await cat.records.lacking(chat)).toEqual([])
})

test('if its files become read-only, a computer goes on in the next log and in a copy of its settings', async () => {
  const star = (value: boolean) => ann.records.setting(chat, session, { field: 'starred', value })
  await star(true)
  for (const restart of [true, false]) {
    await ann.records.dispose()
    ann.records = ann.open()
    // Without a restart, the files are known to the writer, but closed.
    if (!restart) {
      await say(ann, 'Before')
      await star(true)
      await new Promise((resolve) => setTimeout(resolve, 2500))
    }
    for (const name of readdirSync(ann.dir)) chmodSync(path.join(ann.dir, name), 0o400)
    await say(ann, restart ? 'Ann 2' : 'Ann 3')
    await star(!restart)
  }
  expect(await textsOf(ann.open(), session)).toEqual([['Ann 1'], ['Ann 2'], ['Before'], ['Ann 3']])
  expect((await ann.open().read(chat)).chat.sessions[0]).toMatchObject({ forked: false, settings: { starred: { value: true } } })
})

test('a newer version of a part counts, although the clock was set back and others were read while the older one was being written', async () => {
  let now = Date.now()
  const cat = createComputer({ fsync: false, now: () => new Date(now) })
  await bring(ann, cat)
  const reply = messageOf(session, [], 'assistant')
  const running = call(metadataOf(session, reply.id))
  await cat.records.appendMessageWithParts(chat, { ...reply, parts: [running] })
  await say(ann, 'Ann 2')
  now += 60_000
  // The file's bytes are written first, which takes a while.
  const output = { base64Data: Buffer.alloc(20_000_000).toString('base64') }
  let hasLanded = false
  const older = cat.records
    .updatePart(chat, idsOf(running), (part) => ({ ...part, state: 'output-available', output }) as typeof running)
    .finally(() => (hasLanded = true))
  await bring(ann, cat)
  expect(hasLanded).toBe(false)
  now -= 3_600_000
  await cat.records.updatePart(chat, idsOf(running), (part) => ({ ...part, output: 'newer' }) as typeof running)
  await older
  const read = await cat.open().read(chat)
  expect(read.chat.sessions[0].messages.find(({ id }) => id === reply.id)?.parts).toMatchObject([{ output: 'newer' }])
})

test('what is written here comes last, even after messages from a computer whose clock is ahead', async () => {
  const id = `msg_${encodeTime(Date.now() + 3_600_000)}${'Z'.repeat(16)}` as MessageId
  const ahead = { ...messageOf(session, []), id, parts: [words(metadataOf(session, id), 'Ann 2')] }
  await ann.records.appendMessageWithParts(chat, ahead)
  await bring(ann, ben)
  expect(await textsOf(ben.records, session)).toHaveLength(2)
  await say(ben, 'Ben')
  expect(await textsOf(ben.records, session)).toEqual([['Ann 1'], ['Ann 2'], ['Ben']])
})
