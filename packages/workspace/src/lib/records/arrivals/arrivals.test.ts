/*
 * Checks how changes written by other computers are noticed and passed on, at three levels. Tests
 * that call `start` drive a bare `RecordArrivals` on a temporary folder and compare what it
 * reports, in order, with `heard`. Tests that open a workspace go through `startRecordArrivals`
 * and look at `record.changed` events and at what `ChatReads` returns. The last one tries
 * `startWatching` alone. With `watch: false`, checks run when a test calls `look` or starts
 * sweeps; with a real watcher, tests wait for the result. Whatever has to be stopped goes into
 * `running`.
 */
import { appendFileSync, chmodSync, existsSync, mkdirSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ChatReads } from '../../chats/chat-reads.ts'
import { listChatIds } from '../../chats/chat-index.ts'
import { newChat, openWorkspace } from '../../chats/open-workspace.fixture.ts'
import { host } from '../../host.ts'
import { newDeviceId } from '../../ids/device-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import { chat, headerOf, linesOf, message, newFolder, session } from '../chat-records.fixture.ts'
import type { NewRecord } from '../format/record-schemas.ts'
import { logFileName, settingsFileName } from '../format/record-file-names.ts'
import { createComputer, messageOf } from '../write/records.fixture.ts'
import { attendChatArrivals, startRecordArrivals } from './follow-arrivals.ts'
import { RecordArrivals, type Arrival, type RecordArrivalsOptions } from './record-arrivals.ts'
import { startWatching } from './start-watching.ts'

/**
 * `own` is the device that `start` passes on, so files named after it don't count as news, while
 * those named after `other` do.
 */
const own = newDeviceId()
const other = newDeviceId()
const sessionId = StoreId.newSessionId()
let chatsDir: string
let dir: string
/**
 * Arrivals are kept as objects, chats that are gone as their id, and errors as text. A failed
 * check therefore shows up in the same comparison as the expected reports.
 */
let heard: (Arrival | string)[]
const running: { stop: () => void }[] = []

// The chat's folder exists before `start` lists the folders, so files added to it later are
// reported with `new: false`.
beforeEach(() => {
  chatsDir = newFolder()
  dir = path.join(chatsDir, chat)
  mkdirSync(dir)
  heard = []
})
// `splice(0)` also empties the list, so the next test doesn't stop the same things again.
afterEach(() => running.splice(0).forEach((each) => each.stop()))

/**
 * Resolves once everything that exists has been taken as known, so what a test writes afterwards
 * is a change. The given options come last and replace the defaults.
 */
async function start(options: Partial<RecordArrivalsOptions> = {}) {
  const arrivals = new RecordArrivals({
    chatsDir,
    device: own,
    onArrival: (arrival) => void heard.push(arrival),
    onGone: (id) => void heard.push(id),
    onError: (error) => heard.push(String(error)),
    settleMs: 10,
    ...options,
  })
  running.push(arrivals)
  await arrivals.start()
  return arrivals
}

const header = (device = other) => session(headerOf(device, sessionId))
const fileOf = (device = other) => path.join(dir, logFileName(sessionId, device))
/** Messages like those in a log, with their expected entries. */
function messages(count: number) {
  const records: NewRecord[] = Array.from({ length: count }, () => message(sessionId))
  // The entries have the shape that `note` gives to message records. Checking `t` narrows the
  // record's type, so that `message` can be accessed.
  const entries = records.map((record) => ({ id: record.t === 'message' && record.message.id, removed: false, sessionId }))
  return { records, entries }
}

test('new lines of a log are reported one by one, even one that was incomplete when the app started', async () => {
  const { entries, records } = messages(4)
  const bytes = linesOf([header(), ...records])
  // The position after each line feed (byte 10). For a header and four messages, `ends[0]` is
  // where the first message starts and `ends[2]` is where the third one does.
  const ends = Array.from(bytes.entries()).flatMap(([at, byte]) => (byte === 10 ? [at + 1] : []))
  const arrive = (from: number, to?: number) => appendFileSync(fileOf(), bytes.subarray(from, to))
  // Stops 20 bytes into the first message. `start` stores this size as the offset with `isUnread`,
  // so the next check first goes back to the start of that line.
  arrive(0, ends[0] + 20)
  const arrivals = await start({ watch: false })
  expect(heard).toEqual([])

  // Completes two messages and adds 10 bytes of the third. The piece has no line end yet, so it
  // has to wait for the next check.
  arrive(ends[0] + 20, ends[2] + 10)
  await arrivals.look()
  arrive(ends[2] + 10)
  await arrivals.look([chat])
  // Size and time are the same as in the check before, so this must not add a third report.
  await arrivals.look()
  const told = { chat, new: false, session: false }
  expect(heard).toEqual([
    { ...told, messages: entries.slice(0, 2) },
    { ...told, messages: entries.slice(2) },
  ])
})

test('a file that a sync service replaced or completed later is read again, and a deleted one is reported', async () => {
  const { entries, records } = messages(2)
  const bytes = linesOf([header(), ...records])
  const arrivals = await start({ watch: false })
  // The file has its full length from the start, but the last line is still missing.
  const lastLine = bytes.lastIndexOf(10, -2) + 1
  // The zeros and the final line feed stand in for the last line at its exact length. The first
  // check reports one message and remembers a hole from `lastLine` to the second-last byte.
  writeFileSync(fileOf(), Buffer.concat([bytes.subarray(0, lastLine), Buffer.alloc(bytes.length - lastLine - 1), Buffer.from('\n')]))
  await arrivals.look()
  // The size stays the same, so only the changed time gives this away. The hole is filled now, and
  // reading resumes at its line instead of at the end of the file.
  writeFileSync(fileOf(), bytes)
  await arrivals.look()
  // The file is now shorter than the stored offset, so it is read from the beginning and its first
  // message is reported again.
  truncateSync(fileOf(), lastLine)
  await arrivals.look()
  // A missing file in a folder that still exists gives an arrival without messages.
  rmSync(fileOf())
  await arrivals.look()
  // The first check after this reports the chat as gone and drops it from the known chats, so the
  // second one has nothing to report.
  rmSync(dir, { recursive: true })
  await arrivals.look()
  await arrivals.look()
  expect(heard.map((each) => (typeof each === 'string' ? each : each.messages))).toEqual([
    [entries[0]],
    [entries[1]],
    [entries[0]],
    [],
    chat,
  ])
})

test('chats aren’t gone while their disk is away', async () => {
  writeFileSync(fileOf(), linesOf([header()]))
  const arrivals = await start({ watch: false })
  renameSync(chatsDir, `${chatsDir}-away`)
  // The chat is named because a check of all chats would have to list the missing folder, and
  // would report an error. Here, `lstat` on `chatsDir` fails, so the chat stays known.
  await arrivals.look([chat])
  renameSync(`${chatsDir}-away`, chatsDir)
  await arrivals.look([chat])
  expect(heard).toEqual([])
})

test('zeros left in a log by a power failure do not cause what follows them to be reported again and again', async () => {
  const { entries, records } = messages(3)
  const arrivals = await start({ watch: false })
  const [first, second, third] = records.map((record, index) => linesOf([record], index + 1))
  // The zeros form a line of their own between two complete messages. The message behind them has
  // to be reported although the hole remains.
  writeFileSync(fileOf(), Buffer.concat([linesOf([header()]), first, Buffer.alloc(99), Buffer.from('\n'), second]))
  await arrivals.look()
  // The hole is still not filled, so reading continues at the old end of the file. Starting at the
  // hole's line instead would report the second message again.
  appendFileSync(fileOf(), third)
  await arrivals.look()
  expect(heard.map((each) => typeof each !== 'string' && each.messages)).toEqual([entries.slice(0, 2), entries.slice(2)])
})

test('a new chat is reported without being read, and this computer’s own files are never checked', async () => {
  const arrivals = await start({ watch: false })
  // `isFound` is true by default, so this device's file is skipped even though it is new and
  // contains a message.
  writeFileSync(fileOf(own), linesOf([header(own), ...messages(1).records]))
  await arrivals.look()
  expect(heard).toEqual([])
  writeFileSync(path.join(dir, settingsFileName(other)), '')
  appendFileSync(
    path.join(dir, settingsFileName(other)),
    linesOf([{ t: 'set', at: new Date(), session: sessionId, device: other, field: 'starred', value: true }]),
  )
  // This folder wasn't there at the start. Its files are only noted with their sizes, which is why
  // the expected arrival has neither messages nor `session`.
  const next = path.join(chatsDir, '2026-07-04-next-aaaaaa')
  mkdirSync(next)
  writeFileSync(path.join(next, logFileName(sessionId, other)), linesOf([header()]))
  mkdirSync(path.join(chatsDir, 'Not a chat'))
  await arrivals.look()
  expect(heard).toEqual([
    { chat, new: false, session: true, messages: [] },
    { chat: path.basename(next), new: true, session: false, messages: [] },
  ])
})

test('if a whole folder can be watched, one watcher serves all chats, and only relevant files count', async () => {
  type Watch = NonNullable<RecordArrivalsOptions['watchFs']>
  const watches: Parameters<Watch>[] = []
  // Records how it was called and never reports anything by itself. The test calls the recorded
  // listener instead.
  const watchFs: Watch = (...given) => {
    watches.push(given)
    return () => {}
  }
  const arrivals = await start({ platform: 'win32', watchFs })
  // On this platform `attend` does nothing, because the watcher for the whole tree already covers
  // the chat. A second entry in `watches` would show otherwise.
  arrivals.attend(chat)()
  expect(watches.map(([folder, options]) => [folder, options.recursive])).toEqual([[chatsDir, true]])
  // The timer in `#mark` calls `this.look`, so the spy sees the checks that events lead to.
  const look = vi.spyOn(arrivals, 'look')
  const event = async (name: string | undefined) => {
    look.mockClear()
    watches[0][2](name)
    // Longer than `settleMs`, so a check that the event has scheduled has started by then.
    await new Promise((resolve) => setTimeout(resolve, 30))
    // `[[chat]]` means one check of this chat, `[undefined]` one check of all chats, and `[]` no
    // check.
    return look.mock.calls.flat()
  }
  const log = path.basename(fileOf())
  expect(await event(`${chat}\\${log}`)).toEqual([[chat]])
  expect(await event(chat)).toEqual([[chat]])
  expect(await event(undefined)).toEqual([undefined])
  // In this order: a log too deep in the folder, this device's own log, a name that isn't a record
  // file's, and a name without a chat.
  for (const name of [`${chat}/blobs/${log}`, `${chat}\\${path.basename(fileOf(own))}`, `${chat}/notes.txt`, '']) {
    expect(await event(name)).toEqual([])
  }
})

test.runIf(process.platform === 'linux')('a chat is watched as long as somebody needs it', async () => {
  writeFileSync(fileOf(), linesOf([header()]))
  const arrivals = await start()
  const count = () => heard.length
  // The number passed on counts the header and the messages reported so far: 1 for the first
  // message, 2 for the second.
  const grow = () => appendFileSync(fileOf(), linesOf(messages(1).records, 1 + count()))
  const [first, second] = [arrivals.attend(chat), arrivals.attend(chat)]
  // Releasing twice must count once. Otherwise the holders would drop from 2 to 0, and the watcher
  // would stop although the second holder still needs it.
  first()
  first()
  grow()
  await vi.waitFor(() => expect(count()).toBe(1))
  second()
  grow()
  // Several times `settleMs`, so a watcher that was still active would have reported the message
  // by now.
  await new Promise((resolve) => setTimeout(resolve, 60))
  expect(count()).toBe(1)
  // Coming to the front starts with a check of all chats, which finds the message without a
  // watcher for this chat.
  arrivals.setForeground(true)
  await vi.waitFor(() => expect(count()).toBe(2))
})

test.runIf(process.platform === 'linux')('while a window stays in front, only chats with new files are read again', async () => {
  writeFileSync(fileOf(), linesOf([header()]))
  const arrivals = await start({ watch: false, sweepMs: 10 })
  const look = vi.spyOn(arrivals, 'look')
  arrivals.setForeground(true)
  // The first sweep checks everything. Waiting for it ensures that the file grows during the later
  // sweeps, which look for changed chats first.
  await vi.waitFor(() => expect(look).toHaveBeenCalledOnce())
  const { entries, records } = messages(1)
  appendFileSync(fileOf(), linesOf(records, 1))
  await vi.waitFor(() => expect(heard).toEqual([{ chat, new: false, session: false, messages: entries }]))
  rmSync(dir, { recursive: true })
  await vi.waitFor(() => expect(heard.at(-1)).toBe(chat))
  // Leaves out the first full check. A later call without chats would become an empty string here
  // and make the sets differ.
  expect(new Set(look.mock.calls.slice(1).map(String))).toEqual(new Set([chat]))
})

test('what another computer writes is read here while the chat is open, and its chats are found', async () => {
  const workspace = await openWorkspace()
  const { chatId, sessionId: shared } = await newChat()
  running.push(await startRecordArrivals({ settleMs: 10 }))
  const release = attendChatArrivals(chatId)
  // A screen that only reads when it is told about a change.
  let shown = 0
  const read = async () => {
    const ids = await ChatReads.messageIds({ chatId, sessionId: shared })
    // -1 is no possible count, so a failed read can't pass for an expected number of messages.
    shown = ids.ok ? ids.value.length : -1
  }
  running.push({ stop: host.publisher.subscribe('record.changed', ({ message: changed }) => void (changed && read())) })
  await read()

  const { records } = createComputer({ folder: workspace.chatsDir })
  for (let count = 1; count <= 3; count++) {
    // Waiting after each message means that every one needs its own event. `takeIn` catches up
    // before it announces, so the read that follows must already include the message.
    await records.appendMessageWithParts(chatId, messageOf(shared, ['From the other computer']))
    await vi.waitFor(() => expect(shown).toBe(count))
  }
  release()

  // The folder may be noticed before its log has been written. In that case `takeIn` attends the
  // chat until the log makes it known.
  await records.startSession(chat, { id: StoreId.newSessionId(), createdAt: new Date() })
  await vi.waitFor(() => expect(listChatIds()).toContain(chat))
  await records.dispose()
  rmSync(path.join(workspace.chatsDir, chat), { recursive: true })
  await vi.waitFor(() => expect(listChatIds()).toEqual([chatId]))
  expect(workspace.errors).toEqual([])
})

test('changes between the first reading of a chat and the start of the watcher are reported too', async () => {
  const workspace = await openWorkspace()
  const { chatId, sessionId: shared } = await newChat()
  const { records } = createComputer({ folder: workspace.chatsDir })
  const [early, late] = [messageOf(shared, ['Early']), messageOf(shared, ['Late'])]
  for (const each of [early, late]) await records.appendMessageWithParts(chatId, each)
  const told = new Set<string>()
  const stop = host.publisher.subscribe('record.changed', ({ message: changed }) => {
    if (changed) told.add(changed.id)
  })
  running.push({ stop })
  // The files changed after this process started, so `start` reports the chat without reading it.
  // The message ids come from `messagesBetween`, which compares the chat in memory before and
  // after catching up.
  running.push(await startRecordArrivals({ settleMs: 10 }))
  await vi.waitFor(() => expect(told).toEqual(new Set([early.id, late.id])))
  expect(await ChatReads.messageIds({ chatId, sessionId: shared })).toMatchObject({ value: [early.id, late.id] })
})

test('a title is reported even if it arrives in another version of a file that was read', async () => {
  const workspace = await openWorkspace()
  const { chatId, sessionId: shared } = await newChat()
  const arrivals = await startRecordArrivals({ watch: false })
  running.push(arrivals)
  let changes = 0
  running.push({ stop: host.publisher.subscribe('record.changed', () => changes++) })
  const titled = async (text: string) => {
    // Adds 4 ms for the first title and 18 ms for the second, so the second is later even if both
    // are written within the same millisecond.
    const at = new Date(Date.now() + text.length)
    const record: NewRecord = { t: 'set', field: 'title', value: { text, auto: false }, at, device: other, session: shared }
    writeFileSync(path.join(workspace.chatsDir, chatId, settingsFileName(other)), linesOf([record]))
    changes = 0
    // The second file is longer, so reading continues at the old offset, inside its only line.
    // `takeIn` also compares the sessions before and after, which reveals the title even if that
    // piece yields no record.
    await arrivals.look()
    expect([await ChatReads.session({ chatId, sessionId: shared }), changes]).toMatchObject([{ value: { title: text } }, 1])
  }
  await titled('Tour')
  await titled('The tour in spring')
})

test('a chat appears when its own log comes back, and is complete once a locked log can be read', async () => {
  const workspace = await openWorkspace()
  // Writes as this workspace's own device, like files that return from a backup. They count as
  // news because the chat isn't in the index yet.
  const { records } = createComputer({ folder: workspace.chatsDir, device: workspace.records.device })
  mkdirSync(path.join(workspace.chatsDir, chat), { recursive: true })
  const arrivals = await startRecordArrivals({ watch: false })
  running.push(arrivals)
  await records.startSession(chat, { id: sessionId, createdAt: new Date() })
  const said = messageOf(sessionId, ['Hello'])
  await records.appendMessageWithParts(chat, said)
  await records.dispose()
  await arrivals.look()
  expect(listChatIds()).toEqual([chat])
  const file = path.join(workspace.chatsDir, chat, logFileName(sessionId, workspace.records.device))
  chmodSync(file, 0)
  expect(await ChatReads.messageIds({ chatId: chat, sessionId })).toMatchObject({ value: [] })
  const told: string[] = []
  running.push({ stop: host.publisher.subscribe('record.changed', ({ message: changed }) => changed && told.push(changed.id)) })
  chmodSync(file, 0o600)
  // No watcher runs and nobody calls `look`, so this depends on `readLockedAgain`, which tries
  // every three seconds. The timeout leaves room for several attempts.
  await vi.waitFor(() => expect(told).toEqual([said.id]), { timeout: 10_000 })
  expect(await ChatReads.messageIds({ chatId: chat, sessionId })).toMatchObject({ value: [said.id] })
})

test('a workspace that closes before its chats are followed does not recreate deleted folders', async () => {
  await openWorkspace()
  const [ended, window] = [new AbortController(), Promise.withResolvers<void>()]
  const gone = path.join(newFolder(), 'chats')
  const started = startRecordArrivals({ after: window.promise, chatsDir: gone, signal: ended.signal })
  // `startRecordArrivals` has run up to `await after` by now, so its abort listener is in place.
  // When the wait ends, `start` finds the arrivals stopped and returns before creating the folder.
  ended.abort()
  window.resolve()
  await started
  expect(existsSync(gone)).toBe(false)
})

test('news that nobody accepted is reported again', async () => {
  let isFailing = true
  const onArrival = (arrival: Arrival) => {
    heard.push(arrival)
    if (isFailing) throw new Error('busy')
  }
  const arrivals = await start({ onArrival, watch: false })
  writeFileSync(fileOf(), linesOf([header(), ...messages(1).records]))
  await arrivals.look()
  isFailing = false
  // After the error the chat was forgotten, so the first check reports it as new and unread. The
  // second must stay silent, because that report was accepted.
  for (let looks = 0; looks < 2; looks++) await arrivals.look()
  expect(heard).toMatchObject([{ chat, new: false }, 'Error: busy', { chat, new: true }])
})

test.runIf(process.platform === 'linux')('a chat whose folder a sync service replaced is still watched', async () => {
  writeFileSync(fileOf(), linesOf([header()]))
  const arrivals = await start()
  arrivals.attend(chat)
  // The watcher belongs to the removed folder and won't notice changes in the one that replaces
  // it. `#watchAgain` has to subscribe again when the chat returns.
  rmSync(dir, { recursive: true })
  await vi.waitFor(() => expect(heard).toEqual([chat]))
  mkdirSync(dir)
  writeFileSync(fileOf(), linesOf([header()]))
  await vi.waitFor(() => expect(heard.at(-1)).toMatchObject({ new: true }))
  // Subscribing again also schedules a check. Waiting for it to pass means that the next message
  // has to be noticed by the new watcher.
  await new Promise((resolve) => setTimeout(resolve, 50))
  appendFileSync(fileOf(), linesOf(messages(1).records, 1))
  await vi.waitFor(() => expect(heard.at(-1)).toMatchObject({ new: false, messages: { length: 1 } }))
})

test('news that arrives while a chat is first read does not wait for its next change', async () => {
  writeFileSync(fileOf(), linesOf([header()]))
  const { records } = createComputer({ folder: chatsDir })
  // Not awaited yet, so that `catchUp` is called while the first reading is still under way.
  const reading = records.read(chat)
  expect(await records.catchUp(chat)).toBe(true)
  await reading
})

test('a folder is watched with its subfolders, even after it was deleted and recreated', async () => {
  const folder = path.join(newFolder(), 'notes')
  const write = (...names: string[]) => {
    const file = path.join(folder, ...names)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, String(Math.random()).slice(0, names.length + 4))
  }
  write('a.md')
  const onChange = vi.fn<() => void>()
  // With a minute between rechecks, the calls expected below have to come from the watcher itself.
  running.push({ stop: startWatching(folder, { depth: 1, recheckMs: 60_000 }, onChange) })
  // The subscription is active.
  await vi.waitFor(() => expect(onChange).toHaveBeenCalledOnce())
  // The order matters: the folder is deleted, the next write creates it again, and the last one
  // shows that the new folder is watched too.
  const changes = [
    () => write('b.md'),
    () => write('inside', 'c.md'),
    () => rmSync(folder, { recursive: true }),
    () => write('a.md'),
    () => write('d.md'),
  ]
  for (const change of changes) {
    onChange.mockClear()
    change()
    await vi.waitFor(() => expect(onChange).toHaveBeenCalled())
    // Lets late calls for this change arrive before the mock is cleared for the next one.
    await new Promise((resolve) => setTimeout(resolve, 30))
  }
  onChange.mockClear()
  // Creating these folders is itself a change in a watched folder, so it is reported and has to be
  // over before the real check.
  write('node_modules', 'x.js')
  write('inside', 'deeper', 'y.md')
  await vi.waitFor(() => expect(onChange).toHaveBeenCalled())
  await new Promise((resolve) => setTimeout(resolve, 30))
  onChange.mockClear()
  // `node_modules` is as deep as `inside`, whose file was noticed above, so it is left out because
  // of its name. `deeper` is one level below what `depth: 1` covers.
  write('node_modules', 'z.js')
  write('inside', 'deeper', 'z.md')
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(onChange).not.toHaveBeenCalled()
})
