import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { copyChecked } from './copy-checked.ts'
import { movedOutputOf, recordMovedOutputs } from './layout/moved-outputs.ts'
import { moveTheRest } from './move-the-rest.ts'
import { follow, rewriteStoredPaths } from './stored-paths.ts'

function folderIn(parent: string) {
  const folder = realpathSync(mkdtempSync(path.join(parent, 'moving-')))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}
function write(folder: string, files: Record<string, string>) {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    writeFileSync(path.join(folder, name), text)
  }
}
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map(({ name, parentPath }) => path.relative(folder, path.join(parentPath, name)))
    .toSorted()

const OTHER_DISK = '/dev/shm'
const hasOtherDisk = existsSync(OTHER_DISK) && statSync(OTHER_DISK).dev !== statSync(tmpdir()).dev

test.each([['the same disk', tmpdir()], ...(hasOtherDisk ? [['another disk', OTHER_DISK]] : [])])(
  'files next to a workspace’s data move along to %s, and nothing there is overwritten',
  (_, disk) => {
    const [from, to] = [folderIn(tmpdir()), folderIn(disk)]
    write(from, { '.tesselwick/a': '', 'Notes/one.md': '1', 'Notes/two.md': '2', 'plan.md': 'mine', '.DS_Store': '' })
    write(to, { 'Notes/two.md': 'theirs', 'plan.md': 'theirs' })
    const done: string[] = []
    const aside = path.join(from, '.tesselwick.moved-1')
    moveTheRest({ aside, done, from, to })
    expect(filesIn(to)).toEqual(['Notes/one.md', 'Notes/two.md', 'plan.md'])
    expect(readFileSync(path.join(to, 'plan.md'), 'utf8')).toBe('theirs')
    expect(done).toEqual(['Notes/two.md', 'plan.md'].map((name) => `left ${from}/${name}: ${to}/${name} is already there`))
    const isCopy = disk !== tmpdir()
    const left = ['.tesselwick/a', 'Notes/two.md', 'plan.md']
    expect(filesIn(from)).toEqual(isCopy ? ['.tesselwick.moved-1/Notes/one.md', ...left] : left)
  },
)

test.runIf(hasOtherDisk)('an interrupted move to another disk leaves nothing twice', () => {
  const [from, to] = [folderIn(tmpdir()), folderIn(OTHER_DISK)]
  write(from, { 'Notes/one.md': '1', 'Notes/rows.db': 'rows', 'Notes/rows.db-wal': 'newest', 'plan.md': 'mine' })
  for (const name of ['Notes', 'plan.md']) copyChecked(path.join(from, name), path.join(to, name))
  const all = filesIn(from)
  const done: string[] = []
  moveTheRest({ aside: path.join(from, '.tesselwick.moved-1'), done, from, to })
  expect([done, filesIn(to), filesIn(from)]).toEqual([[], all, all.map((name) => `.tesselwick.moved-1/${name}`)])
})

// Root can read everything.
test.runIf(hasOtherDisk && process.getuid?.() !== 0)(
  'what cannot be read stays where it is, and everything else moves to another disk',
  () => {
    const [from, to] = [folderIn(tmpdir()), folderIn(OTHER_DISK)]
    write(from, { 'Notes/one.md': '1', 'Notes/in/shut.md': '2', 'Notes/rows/1': '4', 'shut.md': '3', 'plan.md': 'mine' })
    const shut = ['Notes/in/shut.md', 'Notes/rows', 'shut.md']
    for (const name of shut) chmodSync(path.join(from, name), 0)
    const done: string[] = []
    moveTheRest({ aside: path.join(from, '.tesselwick.moved-1'), done, from, to })
    expect(filesIn(to)).toEqual(['Notes/one.md', 'plan.md'])
    expect(done.toSorted()).toEqual(shut.map((name) => `left ${from}/${name}: it can’t be read`))
    chmodSync(path.join(from, 'Notes/rows'), 0o700)
    const aside = ['Notes/one.md', 'plan.md'].map((name) => `.tesselwick.moved-1/${name}`)
    expect(filesIn(from)).toEqual([...aside, 'Notes/in/shut.md', 'Notes/rows/1', 'shut.md'])
  },
)

test('an interrupted copy continues where it was, and is complete at the end', () => {
  const [from, to] = [folderIn(tmpdir()), path.join(folderIn(tmpdir()), 'copy')]
  write(from, { 'done.md': 'done', 'half.md': 'all of it', 'changed.md': 'new', 'deep/er/x': 'x' })
  symlinkSync('done.md', path.join(from, 'link'))
  for (const name of ['done.md', 'half.md', 'changed.md']) utimesSync(path.join(from, name), 1e9, 1e9)
  copyChecked(from, to)
  const before = lstatSync(path.join(to, 'done.md'))
  // After a kill: half a file, an older one of the same size, and one that has since been deleted at the source.
  write(to, { 'half.md': 'all', 'changed.md': 'old', 'gone.md': '' })
  copyChecked(from, to)
  expect(filesIn(to)).toEqual(filesIn(from))
  expect(['half.md', 'changed.md', 'link'].map((name) => readFileSync(path.join(to, name), 'utf8'))).toEqual(['all of it', 'new', 'done'])
  expect(lstatSync(path.join(to, 'done.md')).ino).toBe(before.ino)
  expect(lstatSync(path.join(to, 'half.md')).mtimeMs).toBe(1e12)
})

test('stored paths follow moved files, even twice, and everything else stays as it is written', () => {
  const root = folderIn(tmpdir())
  const at = (name: string) => path.join(root, name)
  const [machineDir, rootDir] = [at('machine'), at('new')]
  write(root, { 'new/Notes/a.md': '', 'new/moved/b.md': '', 'old/kept/c.md': '', 'outside/d.md': '' })
  const permissions = {
    later: 1,
    folders: [{ path: at('old/Notes'), level: 'full' }, { path: at('old/kept') }, 7],
    chats: {
      c1: {
        grants: [{ path: at('old/Notes') }],
        denials: [
          { kind: 'folder', target: at('old/Notes') },
          { kind: 'app', target: at('old/Notes') },
        ],
      },
    },
    topics: { t: { folders: [{ path: at('old/Notes') }] } },
  }
  write(machineDir, { 'permissions.json': JSON.stringify(permissions) })
  const draft = (context: string[]) =>
    `---\nid: "d"\ncreated: 2026-01-02T03:04:05Z\nupdated: 2026-01-02T03:04:05Z\ncontext:\n${context.map((line) => `  - ${JSON.stringify(line)}\n`).join('')}mine: yes\n---\n\nWords\n`
  const file = path.join(rootDir, '.tesselwick/drafts/one/DRAFT.md')
  write(rootDir, {
    '.tesselwick/drafts/one/DRAFT.md': draft([`${at('old/Notes')}/`, 'relative/x', at('old/first/b.md'), at('outside/d.md')]),
  })
  const moves = [
    { from: at('old'), to: at('new') },
    { from: at('new/first'), to: at('new/moved') },
  ]
  const asked: string[] = []
  const lines = rewriteStoredPaths({
    machineDir,
    moves,
    rootDir,
    rewriteKeptState: (where) => {
      asked.push(where(at('old/first/b.md')), where(at('old/nowhere')))
      return ['kept']
    },
  })
  expect(asked).toEqual([at('new/moved/b.md'), at('new/nowhere')])
  expect(lines).toEqual([
    `wrote 4 path(s) where they went in ${machineDir}/permissions.json`,
    `wrote 2 path(s) where they went in ${file}`,
    'kept',
  ])
  const notes = at('new/Notes')
  expect(JSON.parse(readFileSync(path.join(machineDir, 'permissions.json'), 'utf8'))).toEqual({
    later: 1,
    folders: [{ path: notes, level: 'full' }, { path: at('old/kept') }, 7],
    chats: {
      c1: {
        grants: [{ path: notes }],
        denials: [
          { kind: 'folder', target: notes },
          { kind: 'app', target: at('old/Notes') },
        ],
      },
    },
    topics: { t: { folders: [{ path: notes }] } },
  })
  expect(readFileSync(file, 'utf8')).toContain('mine: yes')
  for (const line of [`${notes}/`, 'relative/x', at('new/moved/b.md'), at('outside/d.md'), 'updated: 2026-01-02T03:04:05']) {
    expect(readFileSync(file, 'utf8')).toContain(line)
  }
  expect(rewriteStoredPaths({ machineDir: at('none'), moves, rootDir, rewriteKeptState: () => [] })).toEqual([])
})

test('moves that killed launches recorded again and again, in both directions, are followed quickly', () => {
  const [one, other] = ['projects', '.tesselwick/projects'].map((name) => path.join(folderIn(tmpdir()), name))
  const moves = Array.from({ length: 20 }, () => [
    { from: one, to: other },
    { from: other, to: one },
  ]).flat()
  expect(follow(path.join(one, 'gone.md'), moves, moves.length)).toEqual({ place: path.join(one, 'gone.md'), isFound: false })
})

test('files that version 1 handed over are found wherever the workspace is, however their accents are stored', () => {
  const [old, now] = [folderIn(tmpdir()), folderIn(tmpdir())]
  const named = 'Übersicht.pdf'.normalize('NFD')
  mkdirSync(path.join(old, '.tesselwick'))
  recordMovedOutputs(old, [
    { chat: 'trip', name: `output/${named}`, to: path.join(old, 'Files/Trip', named) },
    { chat: 'trip', name: 'output/out', to: path.dirname(old) },
  ])
  renameSync(path.join(old, '.tesselwick'), path.join(now, '.tesselwick'))
  const place = (relative: string) => movedOutputOf({ chatId: 'trip', relative, rootDir: now })
  expect(place(`output/${named.normalize('NFC')}`)).toBe(path.join(now, 'Files/Trip', named))
  expect(place('output/out')).toBeUndefined()
})

test('a database’s log never ends up next to another database', () => {
  const [from, to] = [folderIn(tmpdir()), folderIn(tmpdir())]
  write(from, { 'a/taken.db': '1', 'a/taken.db-wal': '1', 'a/free.db': '1', 'a/free.db-wal': '1', 'a/cut.db': '1', 'a/cut.db-wal': '1' })
  write(to, { 'a/taken.db': '2', 'a/cut.db-wal': '2' })
  moveTheRest({ done: [], from, to })
  expect(filesIn(to)).toEqual(['a/cut.db-wal', 'a/free.db', 'a/free.db-wal', 'a/taken.db'])
  expect(filesIn(from)).toEqual(['a/cut.db', 'a/cut.db-wal', 'a/taken.db', 'a/taken.db-wal'])
})
