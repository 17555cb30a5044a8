/*
 * Checks how a chat is put together from the bytes of its log and settings files. Records from the
 * fixture helpers become numbered lines through `linesOf`, go into a `ChatFold` under a file name,
 * and show up in the sessions that `chat()` returns. A fold continues each name at its own cursor,
 * so a later `add` for a log that is being read passes the bytes that follow, with numbers that go
 * on from its last line. The header and message below are shared between tests, but no fold is.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { workedMs } from '@tesselwick/shared/growth.fixture.ts'
import { expect, test } from 'vitest'
import { newDeviceId } from '../../ids/device-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import { chat, headerOf, linesOf, message, minute, newFolder, partRecord, session, text } from '../chat-records.fixture.ts'
import type { NewRecord } from '../format/record-schemas.ts'
import { logFileName, logStem, settingsFileName } from '../format/record-file-names.ts'
import { ChatFold } from './chat-fold.ts'
import { foldChatInFolder } from './fold-folder.ts'
import { historyOf } from './session-history.ts'

const [here, there] = [newDeviceId(), newDeviceId()]
const header = headerOf(here)
const { id } = header
const log = logFileName(id, here)
/**
 * The same session as `log`, written by the other device. A fold that gets both must merge them
 * into one session.
 */
const theirs = logFileName(id, there)
const own = message(id)

/** Reads whole files, and returns the fold and its only session. */
function folded(files: Record<string, Buffer>) {
  const fold = new ChatFold()
  // Files are added in the insertion order of the object's keys, which the test of different
  // reading orders relies on.
  for (const [name, bytes] of Object.entries(files)) fold.add(name, bytes)
  return { fold, session: fold.chat().sessions[0] }
}
/**
 * Starts a new fold on each call. A part that isn't text is shown by its type, so an unexpected
 * one makes the comparison fail instead of going unnoticed. The words come in the order of the
 * part ids.
 */
const wordsIn = (files: Record<string, Buffer>) =>
  folded(files).session.messages.flatMap(({ parts }) => parts.map((part) => (part.type === 'text' ? part.text : part.type)))

test('a copy of a log changes nothing, and an unchanged session stays the same object', () => {
  const bytes = linesOf([session(header), own, text(id, own.message.id, 'a')])
  const { fold, session: before } = folded({ [log]: bytes })
  // The copy has a name of its own, so it is read from its start. Its lines repeat the numbers and
  // digests already seen for this log, and so count as nothing new.
  fold.add(log.replace('.jsonl', ' 2.jsonl'), bytes)
  // `toBe` compares identity: callers can tell that a session is unchanged without comparing its
  // contents.
  expect(fold.chat().sessions[0]).toBe(before)

  const other = headerOf(here)
  fold.add(logFileName(other.id, here), linesOf([session(other)]))
  expect(fold.chat().sessions.map((each) => each.id)).toEqual([id, other.id].toSorted())
  expect(fold.chat().sessions).toContain(before)

  const more = text(id, own.message.id, 'b', minute(5))
  // The header, the message and the first text have numbers 0 to 2, so the appended line is number
  // 3. A lower number would be skipped as repeated.
  fold.add(log, linesOf([more], 3))
  const after = fold.chat().sessions.find((each) => each.id === id)!
  expect(after).not.toBe(before)
  // The session handed out earlier must keep its single part. Growth has to produce new objects,
  // because holders of the old one treat it as immutable.
  expect([before.messages[0].parts.length, after.messages[0].parts.length]).toEqual([1, 2])
  expect([before.updatedAt, after.updatedAt]).toEqual([minute(1), minute(5)])
  expect([after.writtenBy.get(own.message.id), after.writtenBy.get(more.part.metadata.id)]).toEqual([here, here])
  // The lookup of writers belongs to the same snapshot: the old session doesn't know the part that
  // arrived later.
  expect([before.writtenBy.get(own.message.id), before.writtenBy.get(more.part.metadata.id)]).toEqual([here, undefined])
})

test('if two copies of a log continued separately, both are read', () => {
  const begun = [session(header), own]
  const files = {
    [log]: linesOf([...begun, text(id, own.message.id, 'a')]),
    [log.replace('.jsonl', '-LAPTOP.jsonl')]: linesOf([...begun, text(id, own.message.id, 'b')]),
  }
  expect(wordsIn(files)).toEqual(['a', 'b'])
})

test('damaged, foreign, repeated and newer lines are counted, and the others are read', () => {
  const lines = linesOf([session(header), own]).toString()
  // Line by line, the skipped ones are: invalid UTF-8, an empty line, a header that isn't at
  // offset 0, a reused number 1, another late header, and two records of unknown kinds. That makes
  // 7. The final record, number 10, is accepted in spite of its unknown `later` field.
  const odd = [
    Buffer.from(lines),
    Buffer.from('\xff{"t":"stop"}\n\n', 'latin1'),
    Buffer.from(`${lines.split('\n')[0]}\n`),
    linesOf([text(id, own.message.id, 'again')], 1),
    linesOf([session(header)], 7),
    Buffer.from('{"t":"thought","at":"2026-07-03T09:00:00.000Z","seq":8}\n{"t":"toString","seq":9}\n'),
    Buffer.from(
      linesOf([text(id, own.message.id, 'ä')], 10)
        .toString()
        .replace('"seq"', '"later":[1],"seq"'),
    ),
  ]
  const { fold } = folded({ [log]: Buffer.concat(odd) })
  // The bad byte must not spoil its neighbours: once the whole text fails to decode, each line is
  // checked separately, so the umlaut in the last line survives.
  expect(wordsIn({ [log]: Buffer.concat(odd) })).toEqual(['ä'])
  expect(fold.problems()).toEqual([{ name: log, skipped: 7 }])
})

test('however its bytes arrive, a log gives the same chat', () => {
  const records = [session(header), own, text(id, own.message.id, 'süß 😀'), text(id, own.message.id, 'b')]
  const bytes = linesOf(records)
  const whole = folded({ [log]: bytes }).session
  // Cuts at every byte, including 0, the full length and the middle of the multi-byte characters
  // in `süß 😀`.
  for (let cut = 0; cut <= bytes.length; cut++) {
    const fold = new ChatFold()
    fold.add(log, bytes.subarray(0, cut))
    const { offset } = fold.cursor(log)
    // Only whole lines move the cursor. Without any line feed, `lastIndexOf` gives -1 and the
    // offset stays 0.
    expect(offset).toBe(bytes.subarray(0, cut).lastIndexOf(10) + 1)
    // The unfinished line is passed again from its beginning. It must not count as damaged or
    // repeated, hence the empty list of problems.
    fold.add(log, bytes.subarray(offset))
    expect(fold.problems()).toEqual([])
    expect(fold.chat().sessions[0].messages).toEqual(whole.messages)
  }
})

test('read in pieces, in any order, a chat is the same as when it is read at once', () => {
  const messages = Array.from({ length: 12 }, () => message(id))
  // As 7 and 12 have no common divisor, each message gets exactly one `b` part, often from a
  // record far from its own. The retractions at indexes 4 and 9 remove messages 2 and 7.
  const records = messages.flatMap((each, index) => [
    each,
    text(id, each.message.id, `a${index}`),
    text(id, messages[(index * 7) % 12].message.id, `b${index}`, minute(index), StoreId.newPartId()),
    ...(index % 5 === 4 ? [{ t: 'retract' as const, at: minute(index), messages: [messages[index - 2].message.id] }] : []),
  ])
  // There are 38 records, and 31 has no common divisor with the prime 53, so all the sort keys
  // differ. For example, record 1 gets 31 and record 2 gets 62 % 53 = 9, which puts it first.
  const shuffled = records.map((record, index) => ({ record, order: (index * 31) % 53 })).toSorted((one, other) => one.order - other.order)
  // The header stays in front in both versions, since it is only accepted as the first line.
  // Numbers are given after shuffling, so they rise in either order.
  const [straight, mixed] = [records, shuffled.map(({ record }) => record)].map((each) => linesOf([session(header), ...each]).toString())
  const fold = new ChatFold()
  let offset = 0
  // The lookbehind keeps each line feed with its line. Without it, a piece would be taken for an
  // unfinished line and the cursor wouldn't move.
  for (const line of mixed.split(/(?<=\n)/)) {
    fold.add(log, Buffer.from(line))
    offset += Buffer.byteLength(line)
    expect(fold.cursor(log).offset).toBe(offset)
    const { messages: read } = fold.chat().sessions[0]
    // The order is checked after every line, because a message that arrives late has to be
    // inserted among those already there.
    expect(read.map((each) => each.id)).toEqual(read.map((each) => each.id).toSorted())
  }
  expect(fold.chat().sessions[0].messages).toEqual(folded({ [log]: Buffer.from(straight) }).session.messages)
  // 12 messages, less the two that were retracted.
  expect(fold.chat().sessions[0].messages).toHaveLength(10)
})

test.each([
  ["another device's header", linesOf([session(headerOf(there, id)), own]), 'header-names-another-log'],
  ["another session's header", linesOf([session(headerOf(here)), own]), 'header-names-another-log'],
  [
    'a format of a later build',
    Buffer.from(
      linesOf([session(header)])
        .toString()
        .replace('"format":1', '"format":2'),
    ),
    'later-format',
  ],
])('nothing in a log with %s is used, then or later', (_, bytes, reason) => {
  const { fold } = folded({ [log]: bytes })
  // These lines would be valid by themselves. The refusal sticks to the file name, so they are
  // turned down as well.
  expect(fold.add(log, linesOf([session(header), own]))).toBe(false)
  expect(fold.chat().sessions).toEqual([])
  // `skipped` is 0 because a refused log isn't counted line by line; the reason stands for all of
  // it.
  expect(fold.problems()).toEqual([{ name: log, skipped: 0, reason }])
})

test('a damaged first line costs only what it says, and a session without any header is a task if another is the chat’s own', () => {
  const damaged = Buffer.concat([Buffer.from('{"t":"sess\n'), linesOf([own, text(id, own.message.id, 'a')], 1)])
  // No readable header says which chat this is, so the chat is passed in.
  const fold = new ChatFold(undefined, chat)
  fold.add(log, damaged)
  const [alone] = fold.chat().sessions
  expect(alone).toMatchObject({ id, chat, messages: [{ id: own.message.id, parts: [{ text: 'a' }] }] })
  expect(alone.parent).toBeUndefined()
  // The lines after the damaged one have numbers 1 and 2. A log without a header still counts with
  // its highest number.
  expect(fold.continuesFor(id)).toEqual({ [logStem(here, 1)]: 2 })

  const other = headerOf(here)
  fold.add(logFileName(other.id, here), linesOf([session(other)]))
  // The other session has a header that names no parent, so it is the chat's own, and the one
  // without a header now passes for its task.
  expect(fold.chat().sessions.find((each) => each.id === id)?.parent).toBe(other.id)
  fold.add(theirs, linesOf([session({ ...headerOf(there, id), startedAs: 'Plans' })]))
  expect(fold.chat().sessions.find((each) => each.id === id)).toMatchObject({ startedAs: 'Plans', messages: { length: 1 } })
  // A header from the other device's log settles the question: it names no parent, so the assumed
  // one is dropped.
  expect(fold.chat().sessions.find((each) => each.id === id)?.parent).toBeUndefined()
})

test('the newest record of each thing counts, in whatever order the files are read', () => {
  const part = text(id, own.message.id, 'old', minute(2))
  const stop: NewRecord = { t: 'stop', at: minute(4), by: 'person' }
  // Each file has the newest record of one thing: `log` has the part from minute 9, `theirs` the
  // stop from minute 4. Preferring either file as a whole would give a wrong result.
  const files: [string, Buffer][] = [
    [
      log,
      linesOf([
        session(header),
        own,
        { ...part, at: minute(9), part: { ...part.part, text: 'new' } },
        { ...stop, by: 'app', at: minute(3) },
      ]),
    ],
    [theirs, linesOf([session(headerOf(there, id)), part, stop, { t: 'sites', at: minute(1), visited: ['a.example'] }])],
  ]
  for (const order of [files, files.toReversed()]) {
    const { session: read } = folded(Object.fromEntries(order))
    expect(read).toMatchObject({ sites: ['a.example'], stopped: { by: 'person', at: minute(4) }, updatedAt: minute(9) })
    expect(wordsIn(Object.fromEntries(order))).toEqual(['new'])
    expect(read.writtenBy.get(part.part.metadata.id)).toBe(here)
  }
})

test('if two records have the same time, the one in the device’s later log counts', () => {
  const part = text(id, own.message.id, 'old')
  const newer = { ...part, part: { ...part.part, text: 'new' } }
  const logs = { 9: [own, part], 10: [newer] }
  const files = Object.entries(logs).map(([generation, records]) => [
    logFileName(id, here, Number(generation)),
    linesOf([session(header), ...records]),
  ])
  expect(wordsIn(Object.fromEntries(files))).toEqual(['new'])
})

test('a retracted message never comes back, and parts wait for their message', () => {
  const [gone, late] = [message(id), message(id)]
  const records = [
    session(header),
    gone,
    text(id, late.message.id, 'late'),
    { t: 'retract' as const, at: minute(2), messages: [gone.message.id] },
    gone,
  ]
  const { fold, session: before } = folded({ [log]: linesOf(records) })
  // One message was retracted, and its repetition after the retraction doesn't revive it. The
  // other so far consists of a part without a message, which isn't shown.
  expect(before.messages).toEqual([])
  fold.add(log, linesOf([late], records.length))
  expect(fold.chat().sessions[0].messages.map((each) => [each.id, each.parts.length])).toEqual([[late.message.id, 1]])
})

test('a record of a request changes no times, and neither do settings', () => {
  const metadata = { id: StoreId.newPartId(), createdAt: minute(1), messageId: own.message.id, sessionId: id }
  const note = partRecord({ type: 'data-requestNote', data: { kind: 'turn', text: 'a' }, metadata }, minute(30))
  const set = (value: { text: string; auto: boolean }, at: number): NewRecord => ({
    t: 'set',
    at: minute(at),
    session: id,
    device: there,
    field: 'title',
    value,
  })
  const titles = [set({ text: 'by the app', auto: true }, 31), set({ text: 'mine', auto: false }, 32)]
  const { session: read } = folded({ [log]: linesOf([session(header), own, note]), [settingsFileName(there)]: linesOf(titles) })
  // The note is from minute 30 and the titles are from minutes 31 and 32, yet the message's minute
  // 1 stands.
  expect(read.updatedAt).toEqual(minute(1))
  expect(read.settings).toEqual({ title: { value: { text: 'mine', auto: false }, at: minute(32) } })
  // The person's title wins as the setting, but the app's latest one is kept beside it.
  expect(read.appTitle).toBe('by the app')
})

test('a session is forked when two devices continued it without knowing about each other', () => {
  const [a, b] = [logStem(here, 1), logStem(there, 1)]
  const logs = (continues: Record<string, number>, mine: NewRecord[], more: NewRecord[]) => ({
    [log]: linesOf([session(header), own, ...mine]),
    [theirs]: linesOf([session({ ...headerOf(there, id), continues }), ...more]),
  })
  const words = [text(id, own.message.id, 'a')]
  // The other device had read up to number 1, the last one in `log`, so it simply continued.
  expect(folded(logs({ [a]: 1 }, [], words)).session.forked).toBe(false)
  // Now `log` goes up to 2 while the other device had read 1, and the other log has a record 1
  // that this one never mentions. Both sides lack something, which makes it a fork.
  expect(folded(logs({ [a]: 1 }, words, words)).session.forked).toBe(true)
  // The other log contains just its header, and headers don't count as data, so nothing diverged.
  expect(folded(logs({ [a]: 1 }, words, [])).session.forked).toBe(false)

  // The next generation says how far it had read, directly or through another log.
  const next = logFileName(id, here, 2)
  const { fold, session: read } = folded({
    ...logs({ [a]: 1 }, [], words),
    [next]: linesOf([session({ ...header, continues: { [b]: 1 } }), ...words]),
  })
  // The second log of this device names only `b`, but the header of `b` names `a`, so both count
  // as read.
  expect(read.forked).toBe(false)
  expect(fold.continuesFor(id)).toEqual({ [a]: 1, [b]: 1, [logStem(here, 2)]: 1 })
  expect(read.app).toBe(header.app)
})

test('a session that two computers wrote alternately hundreds of times is read quickly', () => {
  const fold = new ChatFold()
  const continues: Record<string, number> = {}
  const began = workedMs()
  for (let turn = 0; turn < 240; turn++) {
    // The devices alternate, and each turn starts a new log: turns 0 and 1 are generation 1 of
    // each device, turns 2 and 3 are generation 2.
    const [device, generation] = [[here, there][turn % 2], Math.floor(turn / 2) + 1]
    const begun = session({ ...headerOf(device, id), ...(turn > 0 && { continues: { ...continues } }) })
    fold.add(logFileName(id, device, generation), linesOf([begun, message(id)]))
    // Asking on every turn makes the fold build on the results for earlier logs, and shows that no
    // intermediate state looks forked.
    expect(fold.chat().sessions[0].forked).toBe(false)
    // The header is number 0 and the message number 1, so 1 means that the log was read to its
    // end.
    continues[logStem(device, generation)] = 1
  }
  // Following every log from every other took a hundred times as long.
  expect(workedMs() - began).toBeLessThan(4000)
  // The second log continues without knowing what came after it.
  fold.add(theirs, linesOf([message(id)], 2))
  // Later logs say they had read number 1 of this log, which now goes up to 2, and it had read
  // none of them.
  expect(fold.chat().sessions[0].forked).toBe(true)
})

test('a fork caused by a missing log disappears when the log arrives', () => {
  const words = () => [message(id)]
  const [first, second] = [logStem(here, 1), logStem(there, 1)]
  const files = {
    [log]: linesOf([session(header), ...words()]),
    [logFileName(id, here, 2)]: linesOf([session({ ...header, continues: { [second]: 1 } }), ...words()]),
  }
  const { fold, session: before } = folded(files)
  // The second log names only the missing one. Until that arrives, nothing shows that its writer
  // had read the first log, so the two seem to have diverged.
  expect(before.forked).toBe(true)
  fold.add(theirs, linesOf([session({ ...headerOf(there, id), continues: { [first]: 1 } }), ...words()]))
  // The header that arrived links the second log to the first. Reaches that were worked out
  // without it, and the fork found from them, must be discarded.
  expect(fold.chat().sessions[0].forked).toBe(false)
})

test('a task’s history begins with its parent’s, and circular parents cause no endless loop', () => {
  const context = message(id, minute(0), { role: 'session-context' })
  const [first, second] = [message(id), message(id)]
  const baseline = message(id, minute(0), { role: 'session-context' })
  const task = { ...headerOf(here), parent: id, forkedAt: first.message.id }
  const said = message(task.id)
  const fold = new ChatFold()
  fold.add(log, linesOf([session(header), context, first, second, baseline]))
  fold.add(logFileName(task.id, here), linesOf([session(task), said]))
  const ids = (of: typeof id) => historyOf(fold.chat(), of).map((each) => each.id)
  // `second` came after the fork and is left out. `baseline` came after it too, but is kept as
  // session context older than the task's first message.
  expect(ids(task.id)).toEqual([context, first, baseline, said].map((each) => each.message.id))

  const loop = headerOf(here)
  const words = message(loop.id)
  // This session is its own parent. Its messages must appear once, neither repeated nor followed
  // without end.
  fold.add(logFileName(loop.id, here), linesOf([session({ ...loop, parent: loop.id, forkedAt: words.message.id }), words]))
  expect(ids(loop.id)).toEqual([words.message.id])
})

test('a folder is read even with a very long line, and with folders and links in place of logs', async () => {
  const folder = newFolder()
  const long = 'x'.repeat(700_000)
  writeFileSync(path.join(folder, log), linesOf([session(header), own, text(id, own.message.id, long), text(id, own.message.id, 'b')]))
  writeFileSync(path.join(folder, 'outside'), linesOf([session(headerOf(there, id)), text(id, own.message.id, 'no')]))
  // The target is a readable log with a part of its own. If the link were followed, a third
  // length, 2, would appear below.
  symlinkSync(path.join(folder, 'outside'), path.join(folder, theirs))
  mkdirSync(path.join(folder, logFileName(id, here, 2)))
  const { sessions } = await foldChatInFolder(folder)
  expect(sessions[0].messages[0].parts.map((part) => part.type === 'text' && part.text.length)).toEqual([long.length, 1])
  // A missing folder is an error, not an empty chat.
  await expect(foldChatInFolder(path.join(folder, 'none'))).rejects.toMatchObject({ code: 'ENOENT' })
})
