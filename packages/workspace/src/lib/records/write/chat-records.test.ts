import { appendFileSync, existsSync, readdirSync, readFileSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { host } from '../../host.ts'
import { newDeviceId } from '../../ids/device-id.ts'
import { StoreId, type SessionId } from '../../ids/store-id.ts'
import type { RecordChange } from '../../topics.ts'
import { chat } from '../chat-records.fixture.ts'
import { ChatFold } from '../fold/chat-fold.ts'
import type { ChatRecords } from './chat-records.ts'
import { BEING_DELETED } from './open-chat.ts'
import { keepOwnLogCursors } from './own-log-cursors.ts'
import { call, createComputer, idsOf, kindsIn, linesIn, messageOf, metadataOf, startedSession, textsOf, words } from './records.fixture.ts'

let here: ReturnType<typeof createComputer>
let records: ChatRecords
let session: SessionId
let log: string
const changes: RecordChange[] = []
let stop: () => void

beforeEach(async () => {
  here = createComputer()
  records = here.records
  session = await startedSession(records)
  log = path.join(here.dir, `${session}.${here.device}.jsonl`)
  changes.length = 0
  stop = host.publisher.subscribe('record.changed', (change) => changes.push(change))
})
afterEach(async () => {
  stop()
  await records.dispose()
  if (here.errors.length) throw new AggregateError(here.errors)
})

const sessionIn = async (from = records) => (await from.read(chat)).chat.sessions.find(({ id }) => id === session)!

test('a message can be read with all its parts at once, before the log has grown', async () => {
  const before = linesIn(log)
  const written = records.appendMessageWithParts(chat, messageOf(session, ['one', 'two']))
  const read = textsOf(records, session)
  expect(linesIn(log)).toEqual(before)
  expect(await read).toEqual([['one', 'two']])
  await written
  expect(kindsIn(here.dir)).toEqual({ [path.basename(log)]: ['session', 'part', 'part', 'message'] })
  expect(await textsOf(here.open(), session)).toEqual([['one', 'two']])
  const first = changes[0]
  expect(first).toMatchObject({ id: chat, kind: 'session', message: { sessionId: session, removed: false } })
  expect(changes).toEqual([first, first])
})

test('wherever a full disk interrupts the writing of a message, nobody reads half of it', async () => {
  const { length } = readFileSync(log)
  await records.appendMessageWithParts(chat, messageOf(session, ['one', 'two']))
  const bytes = readFileSync(log)
  const read = new Set<string>()
  for (let end = length; end <= bytes.length; end++) {
    const fold = new ChatFold()
    fold.add(path.basename(log), bytes.subarray(0, end))
    read.add(
      fold
        .chat()
        .sessions[0].messages.map(({ parts }) => parts.length)
        .join(),
    )
  }
  expect(Array.from(read)).toEqual(['', '2'])
})

test('operations on a chat run in the order of the calls, before and after it is in memory', async () => {
  const next = here.open()
  const order: string[] = []
  const note = (name: string) => () => void order.push(name)
  const first = next.appendMessageWithParts(chat, messageOf(session, ['first'])).then(note('first'))
  const read = textsOf(next, session).then((texts) => order.push(texts.flat().join()))
  const second = next.appendMessageWithParts(chat, messageOf(session, ['second'])).then(note('second'))
  await Promise.all([first, read, second])
  expect(order[0]).toBe('first')
  expect(order.toSorted()).toEqual(['first', 'first', 'second'])
  expect(await textsOf(next, session)).toEqual([['first'], ['second']])
  await next.dispose()
})

test('nothing is written for a message with a wrong part, or for a session that the chat lacks', async () => {
  const message = messageOf(session, ['mine'])
  const stray = words(metadataOf(session, StoreId.newMessageId()), 'stray')
  const parts = [...message.parts, stray]
  await expect(records.appendMessageWithParts(chat, { ...message, parts })).rejects.toThrow(
    `Parts ${stray.metadata.id} are not message ${message.id}'s`,
  )
  const elsewhere = StoreId.newSessionId()
  await expect(records.appendMessageWithParts(chat, messageOf(elsewhere, ['lost']))).rejects.toThrow('has no session')
  await expect(records.setting(chat, elsewhere, { field: 'starred', value: true })).rejects.toThrow('has no session')
  expect(kindsIn(here.dir)).toEqual({ [path.basename(log)]: ['session'] })
})

test('of two simultaneous updates, the second gets the result of the first', async () => {
  const message = messageOf(session, ['a'])
  await records.appendMessageWithParts(chat, message)
  const ids = idsOf(message.parts[0])
  const add = (more: string) => (part: (typeof message.parts)[0]) => (part.type === 'text' ? { ...part, text: part.text + more } : part)
  const updates = ['b', 'c'].map((more) => records.updatePart(chat, ids, add(more)))
  expect(await Promise.all(updates)).toMatchObject([{ text: 'ab' }, { text: 'abc' }])
  expect(await textsOf(here.open(), session)).toEqual([['abc']])
  const lines = linesIn(log).length
  const unchanged = await records.updatePart(chat, ids, (part) => part)
  expect(unchanged).toMatchObject({ text: 'abc' })
  const unknown = { ...ids, partId: StoreId.newPartId() }
  expect(await records.updatePart(chat, unknown, () => expect.unreachable())).toBeUndefined()
  await expect(
    records.updatePart(chat, ids, () => {
      throw new Error('no')
    }),
  ).rejects.toThrow('no')
  expect(linesIn(log)).toHaveLength(lines)
})

test('a finished call is never shown or written as unfinished again', async () => {
  const reply = messageOf(session, [], 'assistant')
  const running = call(metadataOf(session, reply.id))
  await records.appendMessageWithParts(chat, { ...reply, parts: [running] })
  const live = records.live(chat, session)
  const interim = { ...running, state: 'output-available' as const, output: 'some', preliminary: true }
  // The call's own record isn't written yet when its first output arrives.
  const started = records.updatePart(chat, idsOf(running), (part) => ({ ...part, metadata: { ...part.metadata, startedAt: new Date() } }))
  live.setPart(interim)
  const seen: unknown[] = []
  const finished = records.updatePart(chat, idsOf(running), (part) => {
    seen.push(part)
    return { ...interim, output: 'all', preliminary: undefined }
  })
  expect(seen).toEqual([interim])
  live.setPart(interim)
  const late = records.updatePart(chat, idsOf(running), () => interim)
  expect(await late).toMatchObject({ output: 'all' })
  await Promise.all([started, finished])
  live.setPart(interim)
  const { live: turns } = await records.read(chat)
  expect(turns.size).toBe(0)
  expect((await sessionIn()).messages[0].parts[0]).toMatchObject({ output: 'all', state: 'output-available' })
})

test('the unfinished parts of an ended turn are each written as interrupted', async () => {
  const reply = messageOf(session, [], 'assistant')
  await records.appendMessage(chat, reply)
  const other = messageOf(session, [], 'assistant')
  const own = () => metadataOf(session, reply.id)
  const live = records.live(chat, session)
  live.setMessage(reply)
  live.setPart(words(own(), 'Well, \n', 'streaming'))
  live.setPart(words(own(), ' \n ', 'streaming'))
  live.setPart(call(own(), { state: 'input-streaming', input: undefined }))
  live.setPart(call(own(), { state: 'output-available', output: 'some', preliminary: true }))
  live.setPart(words(metadataOf(session, other.id), 'kept', 'streaming'))
  // A part that can't be written doesn't affect the others.
  live.setPart({ ...words(own(), 'no', 'streaming'), providerMetadata: { a: 1 } as never })
  live.setPart(words(own(), 'last', 'streaming'))
  const cleared = live.clear(reply.id)
  const inOneTick = (await records.read(chat)).chat.sessions[0].messages[0].parts
  expect(inOneTick).toHaveLength(4)
  await expect(cleared).rejects.toThrow('would not read back')
  expect((await sessionIn()).messages[0].parts).toMatchObject([
    { text: 'Well,', state: 'done', metadata: { endedAt: expect.any(Date) } },
    { type: 'tool-bash', state: 'output-error' },
    { text: 'last', state: 'done' },
  ])
  const { live: turns } = await records.read(chat)
  expect(Array.from(turns.get(session)!.parts.values())).toMatchObject([{ text: 'kept' }])
  await live.clear().catch(() => {})
  await live.clear()
})

test('the first live change after a pause is reported at once, and later ones are collected', async () => {
  vi.useFakeTimers()
  try {
    const first = metadataOf(session, StoreId.newMessageId())
    const second = metadataOf(session, StoreId.newMessageId())
    const live = records.live(chat, session)
    for (const metadata of [first, first, second, second]) live.setPart(words(metadata, 'a', 'streaming'))
    expect(changes).toMatchObject([{ live: true, message: { id: first.messageId } }])
    await vi.advanceTimersByTimeAsync(100)
    expect(changes.slice(1)).toMatchObject([{ message: { id: first.messageId } }, { message: { id: second.messageId } }])
    live.setPart(words(first, 'b', 'streaming'))
    await records.dispose()
    await vi.advanceTimersByTimeAsync(100)
    expect(changes).toHaveLength(3)
    live.setPart(words(first, 'c', 'streaming'))
    expect(changes).toHaveLength(3)
  } finally {
    vi.useRealTimers()
  }
})

test('a setting is written once for each value, and no longer shown if its write failed', async () => {
  const star = (value: boolean) => records.setting(chat, session, { field: 'starred', value })
  const { updatedAt } = await sessionIn()
  await Promise.all([star(true), star(true)])
  await star(true)
  const file = path.join(here.dir, `settings.${here.device}.jsonl`)
  expect(linesIn(file)).toHaveLength(1)
  expect(await sessionIn()).toMatchObject({ settings: { starred: { value: true } }, updatedAt })
  await expect(records.setting(chat, session, { field: 'title', value: { text: 1 as never, auto: true } })).rejects.toThrow('read back')
  expect((await sessionIn()).settings.title).toBeUndefined()
})

test('whoever reports a stop first, it is written once', async () => {
  await records.appendMessageWithParts(chat, messageOf(session, ['go']))
  await Promise.all([records.stopped(chat, session, 'person'), records.stopped(chat, session, 'person')])
  const { stopped } = await sessionIn()
  await records.stopped(chat, session, 'person', new Date(stopped!.at.getTime() - 5))
  const later = new Date(Date.now() + 10)
  const again = messageOf(session, ['go on'])
  await records.appendMessageWithParts(chat, { ...again, metadata: { ...again.metadata, createdAt: later } })
  await records.stopped(chat, session, 'person', stopped!.at)
  expect(linesIn(log).filter(({ t }) => t === 'stop')).toHaveLength(1)
  await records.stopped(chat, session, 'person', later)
  expect(linesIn(log).filter(({ t }) => t === 'stop')).toHaveLength(2)
})

test('two answers in the same millisecond are distinguished', async () => {
  const frozen = here.open({ now: () => new Date(0) })
  const given = { kind: 'sign-in', decision: 'declined' } as const
  const answers = await Promise.all([1, 2].map(() => frozen.answer(chat, session, { ask: 'a', given })))
  expect(new Set(answers.map(({ at }) => at.getTime())).size).toBe(2)
  expect((await sessionIn(frozen)).answers).toMatchObject(answers.map((identity) => ({ ...identity, ask: 'a', given })))
  await frozen.dispose()
})

test('after the clock was set back, the newer version of a part still counts', async () => {
  const message = messageOf(session, ['old'])
  await records.appendMessageWithParts(chat, message)
  const behind = here.open({ now: () => new Date(Date.now() - 3_600_000) })
  await behind.updatePart(chat, idsOf(message.parts[0]), (part) => ({ ...part, text: 'new' }) as typeof part)
  await behind.setting(chat, session, { field: 'starred', value: true })
  await behind.setting(chat, session, { field: 'starred', value: false })
  await behind.dispose()
  expect(await textsOf(here.open(), session)).toEqual([['new']])
})

test('a call’s binary data is on the disk before the line that names it, and a failed write does not block the others', async () => {
  const reply = messageOf(session, [], 'assistant')
  const done = { state: 'output-available' as const }
  const picture = call(metadataOf(session, reply.id), { ...done, output: { base64Data: 'AAEC', mimeType: 'image/png' } })
  const large = call(metadataOf(session, reply.id), { ...done, output: { base64Data: Buffer.alloc(9).toString('base64') } })
  const after = words(metadataOf(session, reply.id), 'after')
  await records.appendMessageWithParts(chat, { ...reply, parts: [picture] })
  const read = await records.read(chat)
  const [part] = read.chat.sessions[0].messages[0].parts
  const { blob } = (part as typeof picture).output as { blob: string }
  expect(Buffer.from(await read.load(blob))).toEqual(Buffer.from([0, 1, 2]))
  rmSync(path.join(here.dir, 'blobs'), { recursive: true })
  writeFileSync(path.join(here.dir, 'blobs'), '')
  const live = records.live(chat, session)
  const outcomes = await Promise.allSettled([live.settle(large), live.settle(after)])
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'fulfilled'])
  expect((await sessionIn()).messages[0].parts.map(({ metadata }) => metadata.id)).toEqual([picture.metadata.id, after.metadata.id])
})

test('paths in the workspace are stored relative to it', async () => {
  const note = (root: string) => ({
    type: 'data-branchedFrom' as const,
    data: { chat, title: 'A', records: `${root}/chats/a`, work: '/elsewhere' },
    metadata: metadataOf(session, StoreId.newMessageId()),
  })
  const message = messageOf(session, [])
  const part = { ...note('/home/ann/space'), metadata: metadataOf(session, message.id) }
  const ann = here.open({ workspaceRoot: '/home/ann/space' })
  await ann.appendMessageWithParts(chat, { ...message, parts: [part as never] })
  await ann.dispose()
  const ben = here.open({ workspaceRoot: 'C:\\space' })
  expect((await sessionIn(ben)).messages[0].parts[0]).toMatchObject({ data: { records: 'C:\\space\\chats\\a', work: '/elsewhere' } })
  await ben.dispose()
})

test('if a process ends without quitting, the next one closes its unfinished reply and reports it', async () => {
  const reply = messageOf(session, [], 'assistant')
  const open = call(metadataOf(session, reply.id))
  await records.appendMessageWithParts(chat, { ...reply, parts: [open, words(metadataOf(session, reply.id), 'Well')] })
  const heard: unknown[] = []
  const unsubscribe = host.publisher.subscribe('sessions.cutOff', (cutOff) => heard.push(cutOff))
  const next = here.open()
  const settled = {
    metadata: { finishReason: 'aborted', error: { kind: 'aborted' } },
    parts: [{ state: 'output-error' }, { text: 'Well' }],
  }
  // The first read already includes the final part.
  expect(await sessionIn(next)).toMatchObject({ messages: [settled] })
  await next.landed(chat)
  await vi.waitFor(() => expect(heard).toEqual([{ id: chat, sessionIds: [session] }]))
  const lines = linesIn(log).length
  const after = here.open()
  expect(await sessionIn(after)).toMatchObject({ messages: [settled] })
  await Promise.all([next.dispose(), after.dispose()])
  expect(linesIn(log)).toHaveLength(lines)
  expect(heard).toHaveLength(1)
  unsubscribe()
})

test('another device’s open call is not changed by a single byte', async () => {
  const reply = messageOf(session, [], 'assistant')
  await records.appendMessageWithParts(chat, { ...reply, parts: [call(metadataOf(session, reply.id))] })
  const before = linesIn(log)
  const there = createComputer({ folder: here.folder, device: newDeviceId() })
  expect((await sessionIn(there.records)).messages[0].parts[0]).toMatchObject({ state: 'input-available' })
  // The same if this device adds text to the other one's reply.
  await there.records.live(chat, session).settle(words(metadataOf(session, reply.id), 'Mine'))
  await there.records.dispose()
  const again = there.open()
  await again.read(chat)
  await again.dispose()
  expect(linesIn(log)).toEqual(before)
})

test('idle chats are removed from memory, read again when used, and their unfinished replies are closed only once', async () => {
  const few = here.open({ keepUnpinned: 1 })
  const reply = messageOf(session, [], 'assistant')
  await few.appendMessageWithParts(chat, { ...reply, parts: [call(metadataOf(session, reply.id))] })
  const others = ['a', 'b', 'c'].map((name) => `2026-07-03-${name}` as typeof chat)
  for (const other of others) await few.read(other)
  expect(await few.catchUp(chat)).toBe(false)
  expect((await sessionIn(few)).messages[0].parts[0]).toMatchObject({ state: 'input-available' })
  const unpin = few.pin(chat)
  for (const other of others) await few.read(other)
  expect(await few.catchUp(chat)).toBe(true)
  unpin()
  for (const other of others) await few.read(other)
  expect(await few.catchUp(chat)).toBe(false)
  await few.dispose()
})

test('a chat that is being deleted refuses everything, and its folder does not come back', async () => {
  const bytes = Buffer.alloc(100_000).toString('base64')
  const message = messageOf(session, ['late'])
  const part = call(metadataOf(session, message.id), { state: 'output-available', output: { base64Data: bytes } })
  const written = records.appendMessageWithParts(chat, { ...message, parts: [part] })
  const release = records.refuse(chat)
  await expect(records.read(chat)).rejects.toThrow(BEING_DELETED)
  records.live(chat, session).setPart(words(metadataOf(session, message.id), 'a', 'streaming'))
  await Promise.allSettled([written, records.landed(chat)])
  renameSync(here.dir, `${here.dir}-trash`)
  release()
  release()
  await expect(records.appendMessageWithParts(chat, messageOf(session, ['later']))).rejects.toThrow('has no session')
  expect(existsSync(here.dir)).toBe(false)
  renameSync(`${here.dir}-trash`, here.dir)
})

test('a chat whose folder was deleted does not come back with only its latest text, and continues once the folder is back', async () => {
  await records.appendMessageWithParts(chat, messageOf(session, ['one']))
  renameSync(here.dir, `${here.dir}-trash`)
  const picture = call(metadataOf(session, StoreId.newMessageId()), { output: { base64Data: 'AAEC' } })
  const outcomes = await Promise.allSettled([
    records.appendMessageWithParts(chat, messageOf(session, ['two'])),
    records.setting(chat, session, { field: 'starred', value: true }),
    records.live(chat, session).settle(picture),
  ])
  const deleted = { status: 'rejected', reason: { message: 'The chat has been deleted.' } }
  expect(outcomes).toMatchObject([deleted, deleted, deleted])
  expect(existsSync(here.dir)).toBe(false)
  renameSync(`${here.dir}-trash`, here.dir)
  await records.appendMessageWithParts(chat, messageOf(session, ['three']))
  expect(await textsOf(here.open(), session)).toEqual([['one'], ['three']])
})

test('a log that could not be opened is opened again by the next write', async () => {
  const blocked = createComputer()
  await blocked.records.read(chat)
  writeFileSync(blocked.dir, '')
  await expect(startedSession(blocked.records, session)).rejects.toThrow('EEXIST')
  expect((await blocked.records.read(chat)).chat.sessions).toEqual([])
  await expect(blocked.open().read(chat)).rejects.toThrow('ENOTDIR')
  rmSync(blocked.dir)
  await startedSession(blocked.records, session)
  await blocked.records.appendMessageWithParts(chat, messageOf(session, ['now']))
  expect(await textsOf(blocked.open(), session)).toEqual([['now']])
})

test.each([
  ['made a copy of', () => renameSync(log, path.join(here.dir, `${session}.${here.device} 2.jsonl`)), [['one'], ['two']]],
  ['cut short', () => truncateSync(log, readFileSync(log).length - 5), [['two']]],
  ['took away', () => rmSync(log), [['two']]],
])('after a sync service %s its log, a device continues in the next one and loses nothing that it writes', async (_, harm, kept) => {
  await records.appendMessageWithParts(chat, messageOf(session, ['one']))
  harm()
  await records.appendMessageWithParts(chat, messageOf(session, ['two']))
  expect(await textsOf(records, session)).toEqual([['one'], ['two']])
  expect(await textsOf(here.open(), session)).toEqual(kept)
  expect(linesIn(log.replace('.jsonl', '.2.jsonl')).map(({ t }) => t)).toEqual(['session', 'part', 'message'])
})

test('a log that was shortened is continued if nobody knows its earlier state, and each write is read', async () => {
  await records.appendMessageWithParts(chat, messageOf(session, ['one']))
  // No database is available here.
  keepOwnLogCursors()
  truncateSync(log, readFileSync(log).length - 50)
  await records.appendMessageWithParts(chat, messageOf(session, ['two']))
  expect(readdirSync(here.dir)).toEqual([path.basename(log)])
  expect(await textsOf(records, session)).toEqual([['one'], ['two']])
  expect(await textsOf(here.open(), session)).toEqual([['two']])
})

test('the app’s log names the files in which something could not be read, once', async () => {
  const warn = vi.spyOn(host.logger, 'warn').mockImplementation(() => {})
  const here = createComputer()
  await startedSession(here.records)
  await here.records.dispose()
  const [log] = readdirSync(here.dir)
  appendFileSync(path.join(here.dir, log), '{"t":"mess\n')
  const records = here.open()
  await records.read(chat)
  await records.read(chat)
  await records.dispose()
  expect(warn.mock.calls).toEqual([[expect.stringMatching(`${log} has lines that were skipped \\(1\\)`)]])
})

test('closing finishes what was requested, and then refuses', async () => {
  const next = here.open()
  const written = [1, 2, 3].map((count) => next.appendMessageWithParts(chat, messageOf(session, [`${count}`])))
  await next.dispose()
  expect(await textsOf(here.open(), session)).toEqual([['1'], ['2'], ['3']])
  await Promise.all(written)
  await expect(next.read(chat)).rejects.toThrow('The chat records are closed')
  await next.retract(chat, session, [])
})
