/*
 * Builds workspaces of earlier versions in temporary folders, migrates them, and compares the
 * report, the marks and the files on disk. workspace() supplies the folders and the facts.
 * migrateWorkspaceLayout or nameChatDatabases then brings the databases into place, and only after
 * that can readChats convert and read them. The marks live as long as the test, so a second call
 * acts as the next launch, and several tests change the disk in between. The last two tests check
 * edits to single files.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { foldChatInFolder } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { expect, onTestFinished, test } from 'vitest'
import { readProjectsNow } from '../../projects/projects/read-projects.ts'
import { earlierChats } from '../earlier-chats.ts'
import { convertWorkspaceChats } from '../chat-records/convert-workspace-chats.ts'
import { readEntries } from '../entries.ts'
import { EVERY_PART, Raw, sessionRows, writeOldStore, type Rows } from '../old-chat-store/old-store.fixture.ts'
import { stripKeySync } from '../strip-key.ts'
import { movedOutputOf } from './moved-outputs.ts'
import { migrateWorkspaceLayout, type Sweeping } from './sweep.ts'
import { foldWorkspacePackageGlobs } from './tasks/package-globs.ts'
import { nameChatDatabases } from './tasks/store-names.ts'

const device = 'dev_01ARZ3NDEKTSV4RRFFQ69G5FAV' as DeviceId
/**
 * Stands in a task's projectId and in a project's own settings, which is what ties the two
 * together.
 */
const PROJECT = 'prj_01'

function workspace(files: Record<string, string | Rows>) {
  // The temporary folder can itself be behind a link, as on macOS. Its real path is used so that
  // paths in reports equal the expected ones.
  const base = realpathSync(mkdtempSync(path.join(tmpdir(), 'layout-')))
  onTestFinished(() => rmSync(base, { recursive: true, force: true }))
  const inBase = (name: string) => path.join(base, name)
  // The data folder is there even if a test puts no files in it.
  mkdirSync(inBase('w/.tesselwick'), { recursive: true })
  for (const [name, content] of Object.entries(files)) write(inBase(`w/${name}`), content)
  // Shared by all launches of one test. Tests also change it directly, for example to start as a
  // beta that has migrated its projects already.
  const marks: ReturnType<Sweeping['marks']['read']> = { layoutVersion: 0, legacyProjectsMigrated: false }
  const given: Sweeping = {
    deviceId: device,
    filesDir: inBase('w/Files'),
    takesRights: true,
    machineDir: inBase('machine'),
    marks: { read: () => ({ ...marks }), write: (change) => void Object.assign(marks, change) },
    // Nothing in these tests has stored paths, so there is nothing to note or rewrite.
    noteMoves: () => {},
    old: { isFirstLook: true, includes: () => true },
    rewriteStoredPaths: () => [],
    rootDir: inBase('w'),
    workFoldersDir: inBase('work'),
  }
  // Names for list and read start at the base, so the workspace is w/, and work/ and machine/ are
  // beside it.
  return { base, given, marks, list: (folder = '') => filesIn(inBase(folder)), read: (name: string) => readFileSync(inBase(name), 'utf8') }
}

/**
 * Text is written as it is, while rows become a real database of an earlier version.
 */
function write(file: string, content: string | Rows) {
  mkdirSync(path.dirname(file), { recursive: true })
  if (typeof content === 'string') writeFileSync(file, content)
  else writeOldStore(file, content)
}
/**
 * Returns paths relative to the folder. A link is listed like a file and not entered, and empty
 * folders don't show up at all.
 */
const filesIn = (folder: string, below = ''): string[] =>
  readdirSync(path.join(folder, below), { withFileTypes: true })
    .flatMap((entry) => (entry.isDirectory() ? filesIn(folder, path.join(below, entry.name)) : path.join(below, entry.name)))
    .toSorted()
/**
 * Equal stamps before and after a launch show that it rewrote, added and removed no file.
 */
const stamps = (folder: string) => filesIn(folder).map((name) => [name, lstatSync(path.join(folder, name)).mtimeMs])

const said = (text: string) => ({ type: 'text', text, state: 'done' })
/**
 * The size has to be given by hand and agrees with the file that the test writes, such as 3 for
 * the text 333.
 */
const sent = (filePath: string, size: number) => ({
  type: 'data-attachments',
  data: { files: [{ filename: 'a.txt', filePath, agentPath: `/${filePath}`, mimeType: 'text/plain', modifiedAt: 0, size }] },
})
/**
 * Each text becomes a message of its own with a single part, so the number of texts is the number
 * of messages.
 */
const conversation = (...texts: string[]) =>
  sessionRows(
    { title: 'Plan the trip' },
    texts.map((text) => ({ parts: [said(text)] })),
  )

/**
 * Converts the old databases first, because folding reads only the records that come out of this.
 * A chat without any has undefined as its session.
 */
async function readChats(given: Sweeping) {
  const chatsDir = path.join(given.rootDir, '.tesselwick/chats')
  const converted = await convertWorkspaceChats(chatsDir, { app: '3.0.0', device })
  const chats = await Promise.all(
    readEntries(chatsDir).map(async (name) => [name, (await foldChatInFolder(path.join(chatsDir, name))).sessions.at(0)] as const),
  )
  return { ...converted, sessions: Object.fromEntries(chats) }
}

test('everything from version 1 is there after the upgrade: conversations, files, projects and permissions', async () => {
  // Both attachments are called a.txt but are in different folders, so putting them together
  // without care would lose one.
  const trip = [
    { parts: [said('Where to?'), sent('uploads/a.txt', 1), sent('files/a.txt', 3)] },
    { parts: [...EVERY_PART, said('To the sea')] },
  ]
  // In version 1, projects/ held tasks as well as projects. Here it has a task with its
  // conversation in the older sessions.db beside an empty task.db, one without messages, one with
  // an unreadable database, a real project, and a task whose name is also in tasks/.
  const { given, list, marks, read } = workspace({
    'projects/trip-x1/.tesselwick/sessions.db': sessionRows({ title: 'The trip', project: undefined }, trip),
    'projects/trip-x1/.tesselwick/task.db': {},
    'projects/trip-x1/.tesselwick/task-state.json': '{"scroll":7}',
    'projects/trip-x1/.tesselwick/settings.json': JSON.stringify({
      id: 'tsk_1',
      projectId: PROJECT,
      modelURI: 'openai/x',
      createdAt: '2025-01-02T03:04:05.000Z',
      folders: { a: { path: '/home/sam/Docs', createdAt: 1e12 }, b: 7, c: { path: '/home/sam/New' } },
    }),
    'projects/trip-x1/task.json': '{"id":"other","extra":1}',
    'projects/trip-x1/uploads/a.txt': '1',
    'projects/trip-x1/files/a.txt': '333',
    'projects/trip-x1/output/plan.pdf': 'plan',
    'projects/trip-x1/output/site/index.html': 'site',
    'projects/trip-x1/work/notes.md': 'notes',
    'projects/trip-x1/work/tmp/browser-profile-1/x': '',
    'projects/trip-x1/work/tmp/keep.txt': '',
    'projects/trip-x1/work/pnpm-workspace.yaml': 'packages:\n  - skills/*\n',
    'projects/quiet/.tesselwick/task.db': sessionRows({}, []),
    'projects/quiet/work/draft.md': 'kept',
    'projects/broken/.tesselwick/task.db': 'no database at all, and long enough not to be taken for an empty one',
    'projects/broken/.tesselwick/settings.json': JSON.stringify({ folders: { a: { path: 'no whole path' } } }),
    'projects/🌊 Sea/.tesselwick/settings.json': JSON.stringify({ id: PROJECT, folders: { a: { path: '/home/sam/Sea' } } }),
    'projects/🌊 Sea/INSTRUCTIONS.md': 'Be calm.\n',
    'projects/stray.txt': 'stray',
    'tasks/both/.tesselwick/task.db': conversation('first'),
    'projects/both/.tesselwick/task.db': conversation('second'),
    'Projects/Mine/AGENTS.md': 'My own.\n',
  })
  // Of the five folders in projects/, trip-x1, quiet and broken move to tasks/, both finds its
  // name taken, and Sea is a project. From tasks/, trip-x1 and the first both then become chats,
  // quiet counts as empty, and broken is left.
  const swept = await migrateWorkspaceLayout(given)
  expect(swept).toMatchObject({
    movedTaskCount: 3,
    conflictedTaskIds: ['both'],
    removedBrowserProfileCloneCount: 1,
    legacyTasks: { adoptedCount: 2, emptyCount: 1, left: [{ where: path.join(given.rootDir, 'tasks/broken') }], projectCount: 1 },
  })
  expect([swept.appFolders.left, swept.chatRecords.left]).toEqual([[], []])
  // One unreadable task doesn't hold back the layout version. It is remembered in leftTasks
  // instead, so that later launches try it again.
  expect(marks).toMatchObject({ layoutVersion: 10, legacyProjectsMigrated: true, leftTasks: [{ at: 'tasks/broken' }] })

  const { complete, sessions } = await readChats(given)
  expect(complete).toBe(true)
  // The quiet task had no messages and the broken one can't be read, so neither becomes a chat.
  expect(Object.keys(sessions)).toEqual(['both', 'trip-x1'])
  const chat = sessions['trip-x1']
  expect(chat?.settings).toMatchObject({ title: { value: { text: 'The trip' } }, project: { value: PROJECT } })
  // This is the date from the task's settings.json, not the time of the upgrade.
  expect(chat?.createdAt).toEqual(new Date('2025-01-02T03:04:05.000Z'))
  const parts = chat?.messages.map((message) => message.parts.map((part) => (part.type === 'text' ? part.text : part.type)))
  // The two attachment parts of the message have become one, which holds both files.
  expect(parts?.[0]).toEqual(['Where to?', 'data-attachments'])
  expect(parts?.[1]).toContain('To the sea')
  const files = chat?.messages[0].parts.flatMap((part) => (part.type === 'data-attachments' ? part.data.files : []))
  const records = '.tesselwick/chats/trip-x1'
  // The paths are relative to the chat's records by now. Different contents show that the two
  // files named a.txt were kept apart.
  expect(files?.map(({ filePath }) => read(`w/${records}/${filePath}`))).toEqual(['1', '333'])

  const settings = JSON.parse(read(`w/${records}/settings.json`)) as object
  // The entry b is no folder and is dropped. The number 1e12 becomes an ISO date, and c, which has
  // no date of its own, gets the one on which the task was created.
  expect(settings).toMatchObject({
    modelURI: 'openai/x',
    state: { scroll: 7 },
    grants: [
      { path: '/home/sam/Docs', grantedAt: new Date(1e12).toISOString(), source: 'attached' },
      { path: '/home/sam/New', grantedAt: '2025-01-02T03:04:05.000Z' },
    ],
  })
  // A project's folders are granted on this computer alone, so they go to the machine's folder and
  // not into the workspace.
  expect(JSON.parse(read('machine/permissions.json'))).toMatchObject({ projects: { [PROJECT]: { folders: [{ path: '/home/sam/Sea' }] } } })
  const projects = readProjectsNow(given.rootDir).toSorted((one, other) => one.name.localeCompare(other.name))
  // The emoji at the start of the folder's name is split off, and the project keeps the id by
  // which its tasks refer to it.
  expect(projects.map(({ emoji, id, instructions, name }) => [name, emoji, instructions, id])).toEqual([
    ['Mine', undefined, 'My own.', expect.any(String)],
    ['Sea', '🌊', 'Be calm.', PROJECT],
  ])
  // What was in output/ is now in a folder named after the chat's title, with its subfolders
  // intact.
  expect(list('w/Files')).toEqual(['The trip/plan.pdf', 'The trip/site/index.html'])
  // The copy of a browser profile is gone, but its neighbour in tmp/ stays. The old work/ is now
  // one level below the chat's work folder.
  expect(list('work')).toEqual(['trip-x1/pnpm-workspace.yaml', 'trip-x1/work/notes.md', 'trip-x1/work/tmp/keep.txt'])
  // The file moved up one level while the skills stayed in work/, so its pattern needs the
  // additional step.
  expect(read('work/trip-x1/pnpm-workspace.yaml')).toContain('- work/skills/*')
  const moved = { chatId: 'trip-x1', rootDir: given.rootDir }
  expect(movedOutputOf({ ...moved, relative: 'output/site/index.html' })).toBe(path.join(given.filesDir, 'The trip/site/index.html'))
  // There is no new place for the output folder itself, for a path outside it, or for a file that
  // was never moved.
  expect(['output', 'work/a', 'output/other'].map((relative) => movedOutputOf({ ...moved, relative }))).toEqual([
    undefined,
    undefined,
    undefined,
  ])

  // None of the person's files is gone. Those that have no place in this build are kept aside.
  const aside = list('w/.tesselwick/.pre-chats')
  for (const name of [
    'empty-tasks/quiet/work/draft.md',
    'projects/both/.tesselwick/task.db',
    'projects/stray.txt',
    'projects/🌊 Sea/INSTRUCTIONS.md',
  ])
    expect(aside).toContain(name)
  // The database and settings of an adopted task are kept as they were, beside the chat made from
  // them.
  for (const name of ['task.db', 'settings.json']) expect(aside).toContain(`task-records/trip-x1/${name}`)

  // Neither a second launch nor the naming of databases may touch a file, although tasks/broken is
  // tried again.
  const before = stamps(given.rootDir)
  await migrateWorkspaceLayout(given)
  await nameChatDatabases({ ...given, inAppData: true }, () => earlierChats(given))
  expect(stamps(given.rootDir)).toEqual(before)
})

test('a task of version 1 keeps all readable messages, and stays where it is if none are readable', async () => {
  // The rows are in the order of the texts, so index 1 of the messages is the second one and index
  // 2 of the parts belongs to the third.
  const rows = conversation('Where to?', 'To the sea', 'When?')
  const keysOf = (kind: string) => Object.keys(rows).filter((key) => key.startsWith(`${kind}:`))
  // A lone brace is JSON that breaks off, so the row exists but can't be parsed.
  const damaged = (keys: string[]) => ({ ...rows, ...Object.fromEntries(keys.map((key) => [key, new Raw('{')])) })
  // Forty texts of about 1400 characters spread the conversation over many pages of the database,
  // so that a damaged stretch hits only some.
  const long = Array.from({ length: 40 }, (_, index) => `${index}: ${'and on '.repeat(200)}`)
  const { given } = workspace({
    'projects/some/.tesselwick/task.db': damaged([keysOf('messages')[1], keysOf('parts')[2]]),
    'projects/none/.tesselwick/task.db': damaged([...keysOf('messages'), ...keysOf('parts')]),
    'projects/unnamed/.tesselwick/task.db': damaged(keysOf('sessions')),
    'projects/torn/.tesselwick/task.db': conversation(...long),
  })
  const torn = path.join(given.rootDir, 'projects/torn/.tesselwick/task.db')
  const bytes = readFileSync(torn)
  // Overwrites 4096 bytes from the middle of the file with zeros and leaves its beginning and
  // length as they were.
  writeFileSync(torn, bytes.fill(0, bytes.length / 2, bytes.length / 2 + 4096))
  const { legacyTasks } = await migrateWorkspaceLayout(given)
  // The tasks some, unnamed and torn each have something readable. Only none stays in tasks/.
  expect(legacyTasks).toMatchObject({ adoptedCount: 3, emptyCount: 0, left: [{ where: path.join(given.rootDir, 'tasks/none') }] })
  const { sessions } = await readChats(given)
  const wordsIn = (name: string) =>
    sessions[name]?.messages.flatMap(({ parts }) => parts.map((part) => part.type === 'text' && part.text)) ?? []
  // The second message lost its own row but not its part, so its text is still found. The third
  // lost its only part and with it its text.
  expect(wordsIn('some')).toEqual(['Where to?', 'To the sea'])
  expect(wordsIn('unnamed')).toEqual(['Where to?', 'To the sea', 'When?'])
  // The title was in the damaged session row, so the first text takes its place.
  expect(sessions.unnamed?.settings.title?.value).toMatchObject({ text: 'Where to?' })
  // Turned around on purpose: whatever was read must be one of the original texts, whole and
  // unchanged, though some may be missing.
  expect(long).toEqual(expect.arrayContaining(wordsIn('torn')))
  expect(wordsIn('torn').length).toBeGreaterThan(30)
})

test('a task of version 1 whose conversation cannot be renamed yet does not count as empty, and follows at the next launch', async () => {
  // The conversation is in sessions.db, and the empty task.db has the name that it needs. The file
  // called empty-databases is where a folder is needed to set that one aside.
  const { given, marks } = workspace({
    'projects/trip/.tesselwick/sessions.db': conversation('Where to?'),
    'projects/trip/.tesselwick/task.db': {},
    '.tesselwick/.pre-chats/empty-databases': 'in the way',
  })
  // Two entries are left for the one task. It must not count as empty, because its conversation is
  // still in the other database.
  expect((await migrateWorkspaceLayout(given)).legacyTasks).toMatchObject({ adoptedCount: 0, emptyCount: 0, left: [{}, {}] })
  expect(marks.leftTasks).toMatchObject([{ at: 'tasks/trip' }, { at: 'tasks/trip' }])
  rmSync(path.join(given.rootDir, '.tesselwick/.pre-chats/empty-databases'))
  // With the way clear, the same task is adopted and nothing is left to remember.
  expect((await migrateWorkspaceLayout(given)).legacyTasks).toMatchObject({ adoptedCount: 1, left: [] })
})

test('a task of version 1 needs no settings, and one that could not be read is named until it can be', async () => {
  const damaged = 'no database at all, and long enough not to be taken for an empty one'
  // The settings here are empty, missing or cut off in the middle. What the database says decides
  // then, and unknown has no database either.
  const { given, list, marks } = workspace({
    'projects/empty/.tesselwick/settings.json': '',
    'projects/empty/.tesselwick/task.db': conversation('Where to?'),
    'projects/broken/.tesselwick/task.db': damaged,
    'projects/of-a-chat/.tesselwick/settings.json': '{"chatSess',
    'projects/of-a-chat/.tesselwick/task.db': sessionRows({ parentId: StoreId.newSessionId() }, [{ parts: [said('Look it up')] }]),
    'projects/unknown/.tesselwick/settings.json': '{"id": "prj',
  })
  // Every call is a complete launch, so calling it twice also tests the second attempt.
  const leftAt = async () => (await migrateWorkspaceLayout(given)).legacyTasks.left.map(({ where }) => path.relative(given.rootDir, where))
  // The task of-a-chat is not named, because the parent in its session shows what it is even
  // though its settings can't be read.
  expect((await leftAt()).toSorted()).toEqual(['tasks/broken', 'tasks/unknown'])
  expect(Object.keys((await readChats(given)).sessions)).toEqual(['empty'])
  // It belongs to another chat, so it doesn't become one of its own and stays in tasks/.
  expect(list('w/tasks')).toContain('of-a-chat/.tesselwick/task.db')
  expect(marks.layoutVersion).toBe(10)

  const store = path.join(given.rootDir, 'tasks/broken/.tesselwick/task.db')
  expect((await leftAt()).toSorted()).toEqual(['tasks/broken', 'tasks/unknown'])
  // The second attempt has not altered the database that it could not read.
  expect(readFileSync(store, 'utf8')).toBe(damaged)
  rmSync(store)
  write(store, conversation('Back from a backup'))
  // One task becomes readable and the other folder disappears. Both must drop out of the list.
  rmSync(path.join(given.rootDir, 'tasks/unknown'), { recursive: true })
  expect(await leftAt()).toEqual([])
  expect(marks.leftTasks).toEqual([])
  expect(Object.keys((await readChats(given)).sessions)).toEqual(['broken', 'empty'])
})

test('a project of version 1 whose instructions are in another encoding keeps them until they can be read', async () => {
  const { given } = workspace({
    'projects/Sea/.tesselwick/settings.json': JSON.stringify({ id: PROJECT }),
    'projects/Sea/INSTRUCTIONS.md': '',
  })
  // In Latin-1 the umlauts are single bytes, which are not valid UTF-8 at these places.
  writeFileSync(path.join(given.rootDir, 'projects/Sea/INSTRUCTIONS.md'), 'Übe täglich', 'latin1')
  const { legacyTasks } = await migrateWorkspaceLayout(given)
  expect(legacyTasks.left).toEqual([{ where: expect.stringContaining('Sea'), reason: expect.stringContaining('UTF-8') }])
  const instructions = () => readProjectsNow(given.rootDir, device)[0]?.instructions
  // No instructions at all are better than garbled ones, which agents would follow and a later
  // save would make permanent.
  expect(instructions()).toBeUndefined()
  // The report names the folder where the project is now, so the person can save the file again
  // right there.
  writeFileSync(path.join(legacyTasks.left[0].where, 'INSTRUCTIONS.md'), 'Übe täglich')
  expect((await migrateWorkspaceLayout(given)).legacyTasks.left).toEqual([])
  expect(instructions()).toBe('Übe täglich')
})

test('a beta’s project that cannot be moved yet is not set aside, and follows at the next launch', async () => {
  // The target is a file, so the folder projects/ can't be moved or merged into it.
  const { given, list, marks } = workspace({ 'projects/Trips/AGENTS.md': 'Trips.', '.tesselwick/projects': 'in the way' })
  // With this mark, projects/ holds a beta's projects and not the tasks of version 1.
  marks.legacyProjectsMigrated = true
  expect((await migrateWorkspaceLayout(given)).appFolders.left).toHaveLength(1)
  rmSync(path.join(given.rootDir, '.tesselwick/projects'))
  expect((await migrateWorkspaceLayout(given)).appFolders.left).toEqual([])
  // The project ends up in the data folder with nothing set aside on the way.
  expect(list('w')).toEqual(['.tesselwick/projects/Trips/AGENTS.md'])
})

test('a beta’s workspace gets its folders, records and projects where this build reads them', async () => {
  const session = StoreId.newSessionId()
  // The chat named one mixes what the app keeps, what it can make again, and what the person made.
  // Each kind has to go to a different place.
  const { given, list, marks, read } = workspace({
    'chats/one/.tesselwick/chat.db': conversation('one'),
    'chats/one/.tesselwick/settings.json': '{}',
    'chats/one/.tesselwick/agent-browser/x': '',
    'chats/one/notes/handoff.md': 'notes',
    'chats/one/attachments/a.txt': 'a',
    'chats/one/report.md': 'report',
    'chats/one/skills/tesselwick/pdf/SKILL.md': 'theirs',
    'chats/one/skills/mine/SKILL.md': 'mine',
    'chats/one/.shell-bin/node': '',
    'chats/one/tasks/find/.tesselwick/task.db': conversation('found'),
    'chats/one/tasks/find/result.csv': 'result',
    // The remains of an interrupted conversion, next to records of this build.
    'chats/one/.~converted-7.tmp/x': 'x',
    [`chats/one/${session}.${device}.jsonl`]: '',
    [`chats/one/state.${device}.json`]: '{}',
    'chats/two/.tesselwick/task.db': conversation('two'),
    'chats/taken/chat.db': conversation('mine'),
    'chats/taken/.tesselwick/task.db': conversation('older'),
    'projects/Trips/AGENTS.md': 'Trips.\n',
    'projects/Continued/.tesselwick/settings.json': JSON.stringify({ id: PROJECT }),
    'projects/Continued/instructions.md': 'Go on.',
    'projects/Bare/photo.png': 'photo',
    'skills/a/SKILL.md': 'a',
    'skills/b/SKILL.md': 'b',
    '.tesselwick/skills/b': 'in the way',
    memory: 'a file',
  })
  marks.legacyProjectsMigrated = true
  const swept = await migrateWorkspaceLayout(given)
  // Only skills/b is left, because its target is a file. Unlike a task that can't be read, this
  // holds the layout version at 0.
  expect([swept.appFolders.left.length, marks.layoutVersion]).toEqual([1, 0])
  expect(swept.appFolders.done).toContain(`left ${given.rootDir}/memory: it is not a folder`)
  expect(list('w').filter((name) => !name.startsWith('.tesselwick/'))).toEqual(['memory', 'skills/b/SKILL.md'])
  // The projects move as they are. Even the older instructions.md keeps its name at this step.
  expect(list('w/.tesselwick/projects')).toEqual([
    'Bare/photo.png',
    'Continued/.tesselwick/settings.json',
    'Continued/instructions.md',
    'Trips/AGENTS.md',
  ])
  // Records that this build has written already stay untouched beside the database, and the
  // handoff moves up out of notes/ under a new name.
  expect(list('w/.tesselwick/chats/one')).toEqual(
    [
      '.~converted-7.tmp/x',
      'attachments/a.txt',
      'chat.db',
      'handoff-notes.md',
      `${session}.${device}.jsonl`,
      'settings.json',
      `state.${device}.json`,
    ].toSorted(),
  )
  // The person's files go to the work folder. The app's own skills and the .shell-bin folder don't
  // come along.
  expect(list('work/one')).toEqual(['report.md', 'skills/mine/SKILL.md', 'tasks/find/result.csv'])
  // The database of a task within a chat is set aside, while the file that the task produced is
  // kept with the chat's work.
  expect(list('w/.tesselwick/.pre-chats')).toEqual(['chat-tasks/one/find/task.db'])
  // The older name task.db has become chat.db.
  expect(existsSync(path.join(given.rootDir, '.tesselwick/chats/two/chat.db'))).toBe(true)
  // This chat has a conversation in its own chat.db, so the older database must not replace it and
  // stays where it is.
  expect(list('w/.tesselwick/chats/taken')).toEqual(['.tesselwick/task.db', 'chat.db'])

  // Once the person has made room, the next launch finishes.
  rmSync(path.join(given.rootDir, '.tesselwick/skills/b'))
  expect((await migrateWorkspaceLayout(given)).appFolders.left).toEqual([])
  // The version rises only now that no folder of the app is left at the top.
  expect([marks.layoutVersion, read('w/.tesselwick/skills/b/SKILL.md')]).toEqual([10, 'b'])
})

test('in a folder that the person chose, a chat’s earlier database is used, with its newest rows', async () => {
  // Each folder is one way in which databases of several versions can lie together. A database
  // counts only if it has a conversation, so the single version row in empty-above does not make
  // it one.
  const { given, list } = workspace({
    '.tesselwick/chats/empty-above/chat.db': { version: new Raw(1) },
    '.tesselwick/chats/empty-above/.tesselwick/task.db': conversation('below'),
    // Two empty ones before the one that counts.
    '.tesselwick/chats/emptied/chat.db': {},
    '.tesselwick/chats/emptied/.tesselwick/task.db': {},
    '.tesselwick/chats/emptied/.tesselwick/sessions.db': conversation('oldest'),
    '.tesselwick/chats/outgrown/chat.db': {},
    '.tesselwick/chats/outgrown/.tesselwick/chat.db': conversation('moved on'),
    '.tesselwick/chats/both/chat.db': conversation('its own'),
    '.tesselwick/chats/both/.tesselwick/task.db': conversation('older'),
    '.tesselwick/chats/within/.tesselwick/chat.db': conversation('within'),
    '.tesselwick/chats/within/.tesselwick/settings.json': '{}',
  })
  const chats = path.join(given.rootDir, '.tesselwick/chats')
  mkdirSync(path.join(chats, 'open/.tesselwick'), { recursive: true })
  // While the store is open, SQLite keeps new rows in the file ending in -wal. Moving the database
  // without it would lose the conversation.
  const store = writeOldStore(path.join(chats, 'open/.tesselwick/task.db'), conversation('in the log alone'), { leaveOpen: true })
  onTestFinished(() => store.close())
  mkdirSync(path.join(chats, 'linked'))
  // The link leads back to the workspace itself. Nothing behind it may be taken for the chat's own
  // data.
  symlinkSync(given.rootDir, path.join(chats, 'linked/.tesselwick'))

  await nameChatDatabases({ ...given, inAppData: false }, () => earlierChats(given))
  // A chat's .tesselwick folder remains only where a database was left in it, as in both and
  // emptied. In open, the two files that belong to the database have been renamed with it.
  expect(list('w/.tesselwick/chats')).toEqual([
    'both/.tesselwick/task.db',
    'both/chat.db',
    'emptied/.tesselwick/task.db',
    'emptied/chat.db',
    'empty-above/chat.db',
    'linked/.tesselwick',
    'open/chat.db',
    'open/chat.db-shm',
    'open/chat.db-wal',
    'outgrown/chat.db',
    'within/chat.db',
    'within/settings.json',
  ])
  const { sessions } = await readChats(given)
  const texts = Object.fromEntries(
    Object.entries(sessions).map(([name, session]) => [name, session?.messages[0].parts.map((part) => part.type === 'text' && part.text)]),
  )
  // In each chat the text is from the newest database that has a conversation. The linked chat has
  // none.
  expect(texts).toEqual({
    both: ['its own'],
    emptied: ['oldest'],
    'empty-above': ['below'],
    linked: undefined,
    open: ['in the log alone'],
    outgrown: ['moved on'],
    within: ['within'],
  })
  // Deletes the stores like the conversion does when it has finished with them.
  for (const name of ['both', 'emptied', 'empty-above', 'open', 'outgrown', 'within']) rmSync(path.join(chats, name, 'chat.db'))
  // The older task.db is still there in both and emptied. If it were taken for the missing chat.db
  // now, old rows would be converted again beside the finished records.
  const before = stamps(given.rootDir)
  expect((await nameChatDatabases({ ...given, inAppData: false }, () => earlierChats(given))).left).toEqual([])
  expect(stamps(given.rootDir)).toEqual(before)
})

// In the first case the line endings stay and spaces at the end go. The quoted pattern is kept as
// it is, and the setting is added where the blank line was. The second has no packages and has the
// setting already, so not even its blank line changes.
test.each([
  [
    'packages:\r\n  - skills/*  \r\n  - skills/*/*\r\n  - "skills/*"\r\n\r\n',
    'packages:\r\n  - work/skills/*\r\n  - work/skills/*/*\r\n  - "skills/*"\r\nignoreWorkspaceRootCheck: true\r\n',
  ],
  ['ignoreWorkspaceRootCheck: false\n# why\n\n', 'ignoreWorkspaceRootCheck: false\n# why\n\n'],
])('a workspace of packages names what stayed below it', (before, after) => {
  const { base } = workspace({ 'pnpm-workspace.yaml': before })
  const file = path.join(base, 'w/pnpm-workspace.yaml')
  // The second round shows that a pattern which starts with work/ doesn't get the prefix again.
  for (const _ of [1, 2]) {
    foldWorkspacePackageGlobs(file)
    expect(readFileSync(file, 'utf8')).toBe(after)
  }
})

// The first file has nothing but the folders, so it is deleted as a whole. The second keeps its
// other key with the comment behind it. The third has no folders and stays the same to the letter.
test.each([
  ['---\nfolders:\n  - /a\n---\n', undefined],
  ['---\nfolders: [/a]\nowner: sam # me\n---\n\nBe calm.\n', '---\nowner: sam # me\n---\n\nBe calm.\n'],
  ['---\nowner: sam\n---\nBe calm.\n', '---\nowner: sam\n---\nBe calm.\n'],
])('folders that a project’s file granted are removed from it', (before, after) => {
  const { base } = workspace({ 'AGENTS.md': before })
  const file = path.join(base, 'w/AGENTS.md')
  stripKeySync(file)
  // Here undefined stands for a file that no longer exists, which is not the same as an empty one.
  expect(existsSync(file) ? readFileSync(file, 'utf8') : undefined).toBe(after)
})
