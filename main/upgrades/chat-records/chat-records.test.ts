/*
 * Converts old chat databases in temporary workspaces and compares the resulting records, the
 * files on disk and the launch's report. Most tests write a store from rows, run one or more
 * launches, then fold the chat's folder to see which sessions and messages a reader would get.
 * Launches in one test share the workspace and machine folders, so a later launch meets the marks,
 * records and set-aside databases of the earlier ones. Interrupted launches are imitated by moving
 * files back to where they would have been at that moment.
 */
import {
  appendFileSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { linesOf, message, session } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { foldChatInFolder } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { readBlob } from '@tesselwick/workspace/lib/records/format/blobs.ts'
import { logFileName, settingsFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { partFromRecord } from '@tesselwick/workspace/lib/records/parts/part-blobs.ts'
import { sessionOf } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import { expect, onTestFinished, test } from 'vitest'
import { at, EVERY_PART, PICTURE, Raw, sessionRows, writeOldStore, type Rows } from '../old-chat-store/old-store.fixture.ts'
import { readChatDb } from '../old-chat-store/read.ts'
import { keepLeftBehind } from '../left-behind.ts'
import { convertChatRecords } from './convert-chat-records.ts'
import { writeRecords } from './write-records.ts'

const CHAT = '2026-01-05-plan-the-trip-x7k2qd'
const device = newDeviceId()

function newWorkspace() {
  // Links in the temporary path are resolved first, because on macOS that path leads through one.
  // The folders in a report can then be compared with the paths built here.
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'old-chats-')))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const [rootDir, machineDir] = [path.join(root, 'workspace'), path.join(root, 'machine')]
  const chatsDir = path.join(rootDir, '.tesselwick/chats')
  mkdirSync(chatsDir, { recursive: true })
  // Puts the workspace back at format version 1 without `chatRecordsConverted`. A finished launch
  // writes version 2 and that field, so a test that needs the final marking to happen again has to
  // call this first.
  const unmark = () => writeFileSync(path.join(rootDir, '.tesselwick/workspace.json'), JSON.stringify({ name: 'Mine', formatVersion: 1 }))
  unmark()
  return {
    machineDir,
    unmark,
    aside: path.join(machineDir, 'chat-databases'),
    identity: () => JSON.parse(readFileSync(path.join(rootDir, '.tesselwick/workspace.json'), 'utf8')) as unknown,
    folderOf(chat = CHAT) {
      const folder = path.join(chatsDir, chat)
      mkdirSync(folder, { recursive: true })
      return folder
    },
    // Passing another device ID stands for another computer opening the same synced workspace. The
    // machine folder stays the same, so databases set aside by both launches end up together.
    launch: (deviceId: string = device) => convertChatRecords({ appVersion: '2.1.0', deviceId, machineDir, rootDir }),
    /** All files with their content and time. */
    files: () =>
      readdirSync(root, { recursive: true, withFileTypes: true })
        .filter((entry) => !entry.isDirectory())
        .map(({ name, parentPath }) => path.join(parentPath, name))
        .toSorted()
        .map((file) => [path.relative(root, file), lstatSync(file).mtimeMs, readFileSync(file, 'hex')]),
  }
}

const text = { type: 'text', text: 'Hello' }
/**
 * Messages alternate between the person and the assistant, so “Hello” is the user's and “Hi” is
 * the reply.
 */
const said = [{ parts: [text] }, { parts: [{ ...text, text: 'Hi' }] }]
const writeStore = (folder: string, rows: Rows) => writeOldStore(path.join(folder, 'chat.db'), rows)
const namesIn = (folder: string) => readdirSync(folder).toSorted()
/**
 * A link is compared by its target, because reading through one that points nowhere would throw.
 * Contents are compared as hex, so that bytes which aren't valid text count as well.
 */
const heldIn = (folder: string) =>
  namesIn(folder).map((name) => {
    const file = path.join(folder, name)
    return [name, lstatSync(file).isSymbolicLink() ? readlinkSync(file) : readFileSync(file, 'hex')]
  })
/**
 * The duration differs from run to run, so only its form is checked. The double backslashes leave
 * one in the pattern, which makes the brackets of “chat(s)” literal.
 */
const summary = (converted: number, found: number) =>
  expect.stringMatching(new RegExp(`^converted ${converted} chat\\(s\\) and found ${found} already on their records, in \\d+ms$`))
const MARKED = 'every chat is on its records, workspace at format version 2'

test('a chat with every kind of part, a task and all its marks is the same after the conversion, and the next launch writes nothing', async () => {
  const workspace = newWorkspace()
  const folder = workspace.folderOf()
  const [own, task] = [StoreId.newSessionId(), StoreId.newSessionId()]
  const metadata = { error: { kind: 'api-call', message: 'No' }, finishedAt: at(2), usage: undefined }
  const marks = {
    titleSettledAt: at(51),
    starredAt: at(52),
    archivedAt: at(53),
    unreadAt: at(54),
    unreadByUser: true,
    project: 'moon',
    stoppedBy: 'person',
  }
  const rows = sessionRows(marks, [{ parts: [text] }, { parts: EVERY_PART, metadata }, { parts: [] }], own)
  const [first] = Object.keys(rows).filter((key) => key.startsWith('messages:'))
  // Message keys have the form `messages:<session>:<message>`, so the third piece is the message's
  // ID. The task's row points to a message of its parent here, and the reference has to survive
  // unchanged.
  const reset = { rolledOverAfterMessageId: first.split(':')[2], rolledOverUnderUsableTokens: 9000 }
  Object.assign(
    rows,
    sessionRows({ title: 'Compare', parentId: own, handle: 'moon', unreadAt: at(40), unreadByUser: false, ...reset }, said, task),
  )
  rows[`browser-state:${own}`] = { visitedHosts: ['a.example'] }
  // SQLite keeps its log and shared-memory files beside the database while a connection is open.
  // The conversion therefore meets a store of three files, which is why the report says that 3
  // were set aside.
  const writer = writeOldStore(path.join(folder, 'chat.db'), rows, { leaveOpen: true })

  const report = await workspace.launch()
  writer.close()
  expect(report).toEqual({
    converted: [CHAT],
    done: [summary(1, 0), 'set 3 converted chat database(s) aside', MARKED],
    areMoreToCome: false,
    left: [],
    onDatabaseAlone: [],
  })
  expect(workspace.identity()).toEqual({ name: 'Mine', formatVersion: 2, chatRecordsConverted: true })
  expect(namesIn(workspace.aside)).toContain(`${CHAT}.db`)
  // Each session gets a log of its own, while the marks of both share this device's one settings
  // file. Nothing of the store remains, nor any of the conversion's working folders.
  expect(namesIn(folder)).toEqual(['blobs', ...[own, task].map((id) => logFileName(id, device)), settingsFileName(device)].toSorted())

  const { sessions } = await foldChatInFolder(folder)
  const { rolledOverAfterMessageId, rolledOverUnderUsableTokens } = reset
  // `toEqual` ignores fields that are undefined but not ones that are false. The task was stored
  // with `unreadByUser: false`, which is missing from the expected row, so it has to come back as
  // no value at all.
  expect(sessions.map(sessionOf)).toEqual([
    { id: own, createdAt: at(0), updatedAt: at(50), title: 'Plan the trip', ...marks },
    {
      id: task,
      createdAt: at(0),
      updatedAt: at(50),
      title: 'Compare',
      parentId: own,
      handle: 'moon',
      unreadAt: at(40),
      rolledOverAfterMessageId,
      rolledOverUnderUsableTokens,
    },
  ])
  expect(sessions[0].sites).toEqual(['a.example'])
  const [, reply, empty] = sessions[0].messages
  expect([reply.metadata.finishedAt, reply.metadata.error, empty.parts]).toEqual([at(2), metadata.error, []])
  expect(reply.parts).toHaveLength(EVERY_PART.length)
  // Large contents such as pictures lie in the blobs folder and the record only names them.
  // Resolving the parts through `readBlob` shows that those references lead to the right files.
  const parts = await Promise.all(reply.parts.map((part) => partFromRecord(part, (name) => readBlob(folder, name))))
  // Half of an emoji is a lone surrogate, which UTF-8 can't encode, so the replacement character
  // takes its place and the words before it stay.
  expect(parts[2]).toMatchObject({ text: 'Half of an emoji: \ufffd' })
  expect(parts[6].metadata).toMatchObject({ startedAt: at(2), endedAt: at(3) })
  expect(parts[7]).toMatchObject({ output: { images: [{ base64Data: PICTURE, mimeType: 'image/png' }] } })
  expect(parts[9]).toMatchObject({ data: { folders: [{ path: '/home/sam/Docs', mountName: 'Docs' }] } })
  // A part whose type is no longer known keeps its place in the message and its old type name. The
  // check of the raw log below shows that its data was also written.
  expect(parts[10]).toMatchObject({ type: 'data-unknown', data: { originalType: 'data-noteOfAnEarlierBuild' } })
  expect(readFileSync(path.join(folder, logFileName(own, device)), 'utf8')).toContain('"data":{"kept":"as it was"}')

  // The list includes modification times, so even rewriting a file with the same bytes would make
  // the comparison fail.
  const before = workspace.files()
  expect((await workspace.launch()).done).toEqual([summary(0, 1)])
  expect(workspace.files()).toEqual(before)
})

/**
 * `isSettled` marks the cases that don't hold the workspace back from format version 2. In the
 * others the store may still arrive or be put right, so the version stays at 1 and later launches
 * look again.
 */
type Made = { chat?: string; make: (folder: string) => void; reason: string; isSettled?: true }
/**
 * Makes a function that writes a store after `change` has altered its rows in place. With an empty
 * `change` the store is sound, which is what the case with the bad folder name needs: the name
 * alone must keep it from being converted.
 */
const spoilt = (change: (rows: Rows, keys: string[]) => void) => (folder: string) => {
  const rows = sessionRows({}, said)
  change(rows, Object.keys(rows))
  writeStore(folder, rows)
}
const LEFT: [string, Made][] = [
  [
    'is no database',
    {
      make: (folder) => writeFileSync(path.join(folder, 'chat.db'), 'x'.repeat(5000)),
      reason: 'Its conversation can’t be read',
      isSettled: true,
    },
  ],
  [
    'has only damaged rows',
    {
      make: spoilt((rows, keys) => keys.forEach((key) => (rows[key] = new Raw('{')))),
      reason: 'Its conversation can’t be read',
      isSettled: true,
    },
  ],
  ['is a link', { make: (folder) => symlinkSync('/elsewhere/chat.db', path.join(folder, 'chat.db')), reason: 'is a link' }],
  ['has yet to arrive', { make: (folder) => writeFileSync(path.join(folder, 'chat.db-wal'), 'x'), reason: 'hasn’t arrived' }],
  ['lies under its older name', { make: (folder) => writeOldStore(path.join(folder, 'task.db'), {}), reason: 'hasn’t arrived' }],
  ['lies in a folder that is no chat’s', { chat: 'My chat', make: spoilt(() => {}), reason: '“My chat” isn’t a name' }],
]

/**
 * Without further records this is a log that only restates how its session began, which the
 * conversion may replace. One more record makes it part of the history, which has to stay.
 */
function logOf(id: SessionId, records: Parameters<typeof linesOf>[0] = [], by = device) {
  return linesOf([session({ app: '2.0.0', chat: ChatIdSchema.parse(CHAT), createdAt: at(0), device: by, id }), ...records])
}

test.each(LEFT)(
  'a chat whose database %s keeps it unchanged, and the others are converted',
  async (_, { chat = CHAT, isSettled, make, reason }) => {
    const workspace = newWorkspace()
    const folder = workspace.folderOf(chat)
    make(folder)
    const before = heldIn(folder)
    // A second, sound chat shows that one unusable store doesn't stop the launch. Only this chat's
    // database may be set aside.
    writeStore(workspace.folderOf('2026-01-06-another'), sessionRows({}, said))
    const report = await workspace.launch()
    expect(report).toMatchObject({ converted: ['2026-01-06-another'], left: [{ where: folder, reason: expect.stringContaining(reason) }] })
    // The chat is listed here because its conversation exists nowhere but in the store, so opening
    // it from records would show it empty.
    expect(report.onDatabaseAlone).toEqual([chat])
    expect(heldIn(folder)).toEqual(before)
    expect(namesIn(workspace.aside)).toEqual(['2026-01-06-another.db'])
    // Then only the chats with a database are looked at again.
    expect(workspace.identity()).toMatchObject({ formatVersion: isSettled ? 2 : 1 })
  },
)

type Damage = (rows: Rows, keys: { message: string; part: string; session: string }) => void
/**
 * The last item is the text that follows “missing: ” in the note added to the chat. It is
 * undefined where the remaining rows are enough to restore everything, so that no note is written.
 */
const SALVAGED: [string, Damage, string | undefined][] = [
  ['the session', (rows, { session: key }) => delete rows[key], 'its title and whether it was starred, archived or in a project.'],
  [
    'a mark',
    (rows, { session: key }) => (rows[key] = { ...(rows[key] as object), starredAt: 'yes' }),
    'whether it was starred, archived or in a project.',
  ],
  ['a title', (rows, { session: key }) => (rows[key] = { ...(rows[key] as object), title: 7, titleSettledAt: at(9) }), 'its title.'],
  ['a message', (rows, { message: key }) => (rows[key] = new Raw('{')), undefined],
  ['a part’s place', (rows, { part: key }) => (rows[key] = { ...text, text: 'Hi', metadata: {} }), undefined],
]

test.each(SALVAGED)(
  'a chat whose database lacks the row of %s is there with every word, and says what is missing',
  async (_, damage, missing) => {
    const workspace = newWorkspace()
    const folder = workspace.folderOf()
    const own = StoreId.newSessionId()
    const thought = { type: 'reasoning', text: 'Hm' }
    const rows = {
      ...sessionRows({}, [said[0], { parts: [thought, { ...text, text: 'Hi' }] }], own),
      ...sessionRows({ parentId: own }, said),
    }
    // Takes the last row of a kind, so the damage hits the reply and its text “Hi”, not the
    // opening message. The child session has another ID in its keys and is never chosen.
    const lastKey = (kind: string) => Object.keys(rows).findLast((key) => key.startsWith(`${kind}:${own}`))!
    // A shallow copy is enough, because each kind of damage deletes or replaces a whole row.
    // `rows` stays intact and serves as the backup further down.
    const damaged = { ...rows }
    damage(damaged, { message: lastKey('messages'), part: lastKey('parts'), session: lastKey('sessions') })
    writeStore(folder, damaged)
    const { converted, left, onDatabaseAlone } = await workspace.launch()
    // The chat counts as converted and is reported as left at the same time: its words are on
    // records, but its database is still worth replacing. `onDatabaseAlone` is empty because the
    // chat can be opened.
    expect([converted, left, onDatabaseAlone]).toMatchObject([[CHAT], [{ where: folder, reason: expect.stringContaining('damaged') }], []])
    const words = async () => {
      const [{ messages }, task] = (await foldChatInFolder(folder)).sessions
      expect(task.parent).toBe(own)
      return messages.map(({ parts, role }) => [role, ...parts.flatMap((part) => (part.type === 'text' ? part.text : []))])
    }
    const whole = [
      ['user', 'Hello'],
      ['assistant', 'Hi'],
    ]
    // Anything after the two known messages is the note. With “its title.” missing, `note` is a
    // third message whose first text ends in “missing: its title.”; with nothing missing, it is
    // undefined and so is the result of the optional chain.
    const [note] = (await words()).slice(whole.length)
    expect(await words()).toEqual([...whole, ...(note ? [note] : [])])
    expect(note?.[1].split('missing: ')[1]).toBe(missing)

    // It is read again only after its database has changed.
    keepLeftBehind({ by: 'upgrade', left, machineDir: workspace.machineDir })
    const before = workspace.files()
    // `detail` is taken out before the comparison, so the later report is only held to the
    // remaining fields. The file listing then shows that reading this report changed nothing on
    // disk.
    const { detail: __, ...told } = left[0]
    expect(await workspace.launch()).toMatchObject({ left: [told], onDatabaseAlone: [] })
    expect(workspace.files()).toEqual(before)

    // The person puts a backup in its place.
    rmSync(path.join(folder, 'chat.db'))
    // The new file has another stamp than the one noted, so the store is read again. The
    // comparisons below are exact, so the note has to disappear once nothing is missing.
    writeStore(folder, rows)
    expect((await workspace.launch()).left).toEqual([])
    expect(await words()).toEqual(whole)
    expect(sessionOf((await foldChatInFolder(folder)).sessions[0]).title).toBe('Plan the trip')
  },
)

test('what a damaged row hides comes back with a backup of the database', async () => {
  const workspace = newWorkspace()
  const folder = workspace.folderOf()
  const rows = sessionRows({}, said)
  // The last two rows are the reply's message and its only text. Losing both leaves nothing to
  // rebuild the reply from, unlike the cases above, in which one of the two remains.
  const keys = Object.keys(rows).slice(-2)
  writeStore(folder, { ...rows, ...Object.fromEntries(keys.map((key) => [key, new Raw('{')])) })
  await workspace.launch()
  const words = async () =>
    (await foldChatInFolder(folder)).sessions[0].messages.flatMap(({ parts }) => parts.map((part) => part.type === 'text' && part.text))
  expect(await words()).toEqual(['Hello', expect.stringContaining('missing: a message and a piece of a message.')])
  rmSync(path.join(folder, 'chat.db'))
  writeStore(folder, rows)
  await workspace.launch()
  // The restored reply takes the place of the note, which must not stay beside it.
  expect(await words()).toEqual(['Hello', 'Hi'])
})

test('if the log cannot be written, the conversion fails cleanly, even while a picture is being saved', async () => {
  const folder = newWorkspace().folderOf()
  const own = StoreId.newSessionId()
  writeStore(folder, sessionRows({}, [{ parts: EVERY_PART }], own))
  const read = await readChatDb(path.join(folder, 'chat.db'), path.join(folder, 'copy'))
  if (read.kind === 'unreadable') throw new Error(read.error)
  // A folder under the log's name makes opening the log fail with EISDIR. A name without a number
  // is that of generation 1, so `generationOf` has to return 1 for the two to collide.
  mkdirSync(path.join(folder, logFileName(own, device)))
  const writing = { app: '2.1.0', chat: ChatIdSchema.parse(CHAT), device, folder, generationOf: () => 1 }
  // The parts include a picture, so its blob may still be in progress when the log fails. That
  // work must not reject unobserved, because Vitest fails a run with an unhandled rejection.
  await expect(writeRecords(read, writing)).rejects.toMatchObject({ code: 'EISDIR' })
})

test('a note in an earlier version’s format does not affect the rest of the chat', async () => {
  const workspace = newWorkspace()
  const folder = workspace.folderOf()
  const notes = [
    { type: 'data-dateChange', data: { date: at(3) } },
    { type: 'data-messageGap', data: { minutes: at(3), of: [undefined] } },
    { type: 'data-skillMentions', data: { skills: [undefined] } },
  ]
  writeStore(folder, sessionRows({}, [{ parts: [text, ...notes] }]))
  expect(await workspace.launch()).toMatchObject({ converted: [CHAT], left: [] })
  const [{ messages }] = (await foldChatInFolder(folder)).sessions
  // The two notes whose data doesn't fit become unknown parts instead of being dropped, so the
  // number and order of the parts stay the same.
  expect(messages[0].parts.map(({ type }) => type)).toEqual(['text', 'data-dateChange', 'data-unknown', 'data-unknown'])
})

test('records written next to a store stay, except a log that only says how the session began', async () => {
  const workspace = newWorkspace()
  const folder = workspace.folderOf()
  const [id, other] = [StoreId.newSessionId(), StoreId.newSessionId()]
  writeStore(folder, sessionRows({ starredAt: at(20) }, said, id))
  writeFileSync(path.join(folder, logFileName(id, device)), logOf(id))
  writeFileSync(path.join(folder, logFileName(other, device)), logOf(other))
  // The title was set at 55, after the stored session's last update at 50, and the newest value of
  // a setting counts. “My trip” therefore wins over the store's title, while the star from the
  // store is added beside it.
  const title = { t: 'set' as const, at: at(55), session: id, device, field: 'title' as const, value: { text: 'My trip', auto: false } }
  writeFileSync(path.join(folder, settingsFileName(device)), linesOf([title]))
  expect((await workspace.launch()).left).toEqual([])
  // No log has a second number: the full log of `id` took the name of the one that only began the
  // session. The log of `other` stays, because the store knows nothing of that session.
  expect(namesIn(folder)).toEqual([logFileName(id, device), logFileName(other, device), settingsFileName(device)].toSorted())
  const { sessions } = await foldChatInFolder(folder)
  expect(sessions.map((found) => [found.id, sessionOf(found).title, sessionOf(found).starredAt, found.messages.length])).toEqual([
    [id, 'My trip', at(20), 2],
    [other, 'New chat', undefined, 0],
  ])
})

test('a store that comes back from another computer is set aside next to the first', async () => {
  const workspace = newWorkspace()
  const folder = workspace.folderOf()
  const id = StoreId.newSessionId()
  const rows = sessionRows({}, said, id)
  writeStore(folder, rows)
  await workspace.launch()
  // The chat was continued here.
  appendFileSync(path.join(folder, logFileName(id, device)), linesOf([message(id)], 99))
  writeStore(folder, rows)
  // All messages of the returned store are already in the records, so it isn't converted again,
  // and the message added here since is no reason to treat it as different.
  expect((await workspace.launch(newDeviceId())).done).toEqual([summary(0, 1), 'set 1 converted chat database(s) aside'])
  // The second database gets a number instead of replacing the first, which may differ from it.
  expect(namesIn(workspace.aside)).toEqual([`${CHAT} 2.db`, `${CHAT}.db`])
})

test('messages that only an old store has are added to the chat’s records, and deleted ones stay deleted', async () => {
  const workspace = newWorkspace()
  const folder = workspace.folderOf()
  const [id, task] = [StoreId.newSessionId(), StoreId.newSessionId()]
  const words = async () =>
    (await foldChatInFolder(folder)).sessions.map(({ forked, messages }) => [
      forked,
      ...messages.flatMap(({ parts }) => parts.map((part) => part.type === 'text' && part.text)),
    ])
  // The chat was opened before its store arrived, and somebody wrote in it.
  const rows = sessionRows({}, [...said, { parts: [{ ...text, text: 'Delete this' }] }], id)
  const [, , deleted] = Object.keys(rows).filter((key) => key.startsWith('messages:'))
  const written = message(id)
  const retract = { t: 'retract' as const, at: at(60), messages: [StoreId.MessageSchema.parse(deleted.split(':')[2])] }
  // The log has more than its opening record, so it has to be kept, and the store's messages are
  // added beside it. The retraction names a message that the records don't contain yet.
  writeFileSync(path.join(folder, logFileName(id, device)), logOf(id, [written, retract]))
  writeStore(folder, rows)
  expect(await workspace.launch()).toMatchObject({ converted: [CHAT], left: [], onDatabaseAlone: [] })
  expect(await words()).toEqual([[false, 'Hello', 'Hi']])
  // The message written here has no parts, so it adds nothing to `words` and has to be looked up
  // by its ID.
  expect((await foldChatInFolder(folder)).sessions[0].messages.map((each) => each.id)).toContain(written.message.id)
  // Hiding the deleted message when folding isn't enough: its text must not be written to any
  // record file.
  expect(
    namesIn(folder)
      .flatMap((name) => readFileSync(path.join(folder, name), 'utf8'))
      .join(''),
  ).not.toContain('Delete this')

  // An older version on another computer continued the chat, and had a task done.
  const silent = { parts: [] }
  // The silent messages add no words. They only put “And then?” in fourth place, after the three
  // messages of the first store.
  const later = sessionRows({}, [silent, silent, silent, { parts: [{ ...text, text: 'And then?' }] }], id)
  writeStore(folder, { ...rows, ...later, ...sessionRows({ parentId: id }, said, task) })
  expect(await workspace.launch(newDeviceId())).toMatchObject({ converted: [CHAT], left: [] })
  const all = [
    [false, 'Hello', 'Hi', 'And then?'],
    [false, 'Hello', 'Hi'],
  ]
  expect(await words()).toEqual(all)
  // This store lacks the task that the records already have. Absence from a store doesn't delete
  // anything, so there is nothing to add and both sessions remain.
  writeStore(folder, { ...rows, ...later })
  expect((await workspace.launch()).done).toEqual([summary(0, 1), 'set 1 converted chat database(s) aside'])
  expect(await words()).toEqual(all)
})

test('if a launch ended while it moved the records into place, the next one finishes that', async () => {
  const workspace = newWorkspace()
  const folder = workspace.folderOf()
  const id = StoreId.newSessionId()
  writeStore(folder, sessionRows({}, [{ parts: [text] }, { parts: EVERY_PART }], id))
  // The bytes are kept before the launch, because it moves the database out of the folder.
  const store = readFileSync(path.join(folder, 'chat.db'))
  await workspace.launch()
  const names = namesIn(folder)
  // The conversion was interrupted: some files were moved, one was copied but not deleted, and a new log was started in the meantime.
  writeFileSync(path.join(folder, 'chat.db'), store)
  const committed = path.join(folder, '.~converted-1.tmp')
  mkdirSync(committed)
  mkdirSync(path.join(folder, '.~convert-1.tmp/source'), { recursive: true })
  // `names` was read before the database was put back, so only the records and blobs go into the
  // folder of checked records. Its name says that they only have to be moved, whereas the
  // `.~convert-1.tmp` folder is unfinished work to be removed.
  for (const name of names) renameSync(path.join(folder, name), path.join(committed, name))
  writeFileSync(path.join(folder, settingsFileName(device)), readFileSync(path.join(committed, settingsFileName(device))))
  writeFileSync(path.join(folder, logFileName(id, device)), logOf(id))
  rmSync(path.join(workspace.aside, `${CHAT}.db`))
  expect(await workspace.launch()).toMatchObject({ done: [summary(0, 1), 'set 1 converted chat database(s) aside'], left: [] })
  // The log started in the meantime differs from the checked one of the same name, so the checked
  // one moves in as number 2. Neither is overwritten, and both working folders are gone.
  expect(namesIn(folder)).toEqual([...names, logFileName(id, device, 2)].toSorted())
  const { sessions } = await foldChatInFolder(folder)
  // Two logs now describe one session, yet it must appear once, with its two messages: one part in
  // the first and all the parts in the second.
  expect(sessions.map(({ messages }) => messages.map(({ parts }) => parts.length))).toEqual([[1, EVERY_PART.length]])
})

test('if a launch ended while it set a database aside, no log of it is left behind', async () => {
  const workspace = newWorkspace()
  const folder = workspace.folderOf()
  const writer = writeOldStore(path.join(folder, 'chat.db'), sessionRows({}, said), { leaveOpen: true })
  const names = namesIn(folder)
  await workspace.launch()
  writer.close()
  const aside = names.map((name) => name.replace('chat', CHAT))
  expect(namesIn(workspace.aside)).toEqual(aside)
  // The database was moved first.
  for (const [index, name] of names.entries()) if (index) renameSync(path.join(workspace.aside, aside[index]), path.join(folder, name))
  // With the workspace marked as converted, the launch wouldn't report the marking again, which
  // the next check expects.
  workspace.unmark()
  expect(await workspace.launch()).toMatchObject({ done: [summary(0, 1), 'set 2 converted chat database(s) aside', MARKED], left: [] })
  // The two files left behind join their database under its own name. Under the next free number
  // they would be separated from it, and SQLite finds a database's log only by the shared name.
  expect(namesIn(workspace.aside)).toEqual(aside)
})
