/*
 * Tests moving a workspace's files and the paths stored to them, on real temporary folders rather
 * than mocks. A test fills a source and usually a target folder with `write`, runs the code, and
 * compares `filesIn` of both sides afterwards. Moves are passed as from-and-to pairs:
 * `moveTheRest` reports its renames through `noteMoves`, and `rewriteStoredPaths` and `follow`
 * take such lists to find where a path leads. What a killed launch leaves is made by hand, by
 * writing such files.
 */
import {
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
import { follow, rewriteStoredPaths, type Move } from './stored-paths.ts'

/**
 * Resolves symbolic links in the new path, so that comparing absolute paths doesn't depend on how
 * the temporary folder is spelled. Must be called while a test runs, because the clean-up is
 * registered for that test.
 */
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
  'files next to a workspace’s data move along to %s, and get a free name if theirs is taken',
  (_, disk) => {
    const [from, to] = [folderIn(tmpdir()), folderIn(disk)]
    const rows = { 'rows.db': 'my rows', 'rows.db-wal': 'my newest' }
    write(from, {
      '.tesselwick/a': '',
      'Notes/one.md': '1',
      'Notes/two.md': '2',
      'plan.md': 'mine',
      'plan 2.md': '3',
      '.DS_Store': '',
      ...rows,
    })
    // `.tesselwick` has to exist in the target, because `moveTheRest` throws without it. `Notes`
    // is on both sides, so it is merged and only the file taken in it gets a new name.
    write(to, { '.tesselwick/b': '', 'Notes/two.md': 'theirs', 'plan.md': 'theirs', 'rows.db': 'their rows' })
    const noted: Move[] = []
    const aside = path.join(from, '.tesselwick.moved-1')
    expect(moveTheRest({ aside, from, noteMoves: (moves) => noted.push(...moves), to })).toEqual([])
    // `plan.md` skips 2, because the source has a `plan 2.md` of its own that is to keep its name.
    // The database and its log are numbered as one, so `rows 2.db-wal` still belongs to `rows
    // 2.db`.
    const renamed = { 'Notes/two.md': 'Notes/two 2.md', 'plan.md': 'plan 3.md', 'rows.db': 'rows 2.db', 'rows.db-wal': 'rows 2.db-wal' }
    const arrived = ['Notes/one.md', 'plan 2.md', ...Object.values(renamed)]
    expect(filesIn(to)).toEqual(['.tesselwick/b', 'Notes/two.md', 'plan.md', 'rows.db', ...arrived].toSorted())
    expect(['plan.md', 'plan 3.md', 'rows.db', 'rows 2.db-wal'].map((name) => readFileSync(path.join(to, name), 'utf8'))).toEqual([
      'theirs',
      'mine',
      'their rows',
      'my newest',
    ])
    expect(Object.fromEntries(noted.map((move) => [path.relative(from, move.from), path.relative(to, move.to)]))).toEqual(renamed)
    const copied = ['Notes/one.md', 'plan 2.md', ...Object.keys(renamed)].map((name) => `.tesselwick.moved-1/${name}`)
    // A rename leaves nothing behind on the same disk. Between disks, the originals are kept in
    // the aside folder under their old names. `.DS_Store` is in neither list, because it is
    // deleted rather than moved.
    expect(filesIn(from)).toEqual(['.tesselwick/a', ...(disk === tmpdir() ? [] : copied)].toSorted())
  },
)

test('a name that is taken and has the greatest length keeps nothing else from moving', () => {
  const [from, to] = [folderIn(tmpdir()), folderIn(tmpdir())]
  // 252 + 3 makes 255 characters, the most that common file systems allow in a name. Adding ` 2`
  // would make 257, so looking for a free name fails.
  const long = `${'a'.repeat(252)}.md`
  write(from, { [long]: 'mine', 'Notes/one.md': '1', 'plan.md': 'mine' })
  write(to, { '.tesselwick/b': '', [long]: 'theirs' })
  const noted: Move[] = []
  const left = moveTheRest({ aside: path.join(from, '.tesselwick.moved-1'), from, noteMoves: (moves) => noted.push(...moves), to })
  expect([left, noted]).toEqual([[{ at: long, reason: 'Its name is too long for the disk.' }], []])
  expect([filesIn(from), filesIn(to)]).toEqual([[long], ['.tesselwick/b', 'Notes/one.md', long, 'plan.md'].toSorted()])
})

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
  // `utimesSync` takes seconds and `mtimeMs` is in milliseconds, so 1e9 became 1e12: the copy has
  // the time of its original.
  expect(lstatSync(path.join(to, 'half.md')).mtimeMs).toBe(1e12)
})

test('stored paths follow moved files, even twice, and everything else stays as it is written', () => {
  const root = folderIn(tmpdir())
  const at = (name: string) => path.join(root, name)
  const [machineDir, rootDir] = [at('machine'), at('new')]
  // What is on the disk matters: `old/kept` is still in its old place, so its path has to stay,
  // although a move covers all of `old`.
  write(root, { 'new/Notes/a.md': '', 'new/moved/b.md': '', 'old/kept/c.md': '', 'outside/d.md': '' })
  // The number 7, the unknown `later` and the denial of kind `app` have to survive unchanged, even
  // though that denial's target looks like a moved folder.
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
  // `old/first/b.md` needs both moves: the first leads to `new/first/b.md`, the second to
  // `new/moved/b.md`.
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
  // The 4 are the first folder, the grant, the folder denial and the topic's folder. The 2 are the
  // context lines for `old/Notes/` and `old/first/b.md`.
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
  // These are 40 moves between two places. Trying each combination of them would take
  // exponentially long, and `gone.md` exists in neither place to end the search early.
  const moves = Array.from({ length: 20 }, () => [
    { from: one, to: other },
    { from: other, to: one },
  ]).flat()
  expect(follow(path.join(one, 'gone.md'), moves, moves.length)).toEqual({ place: path.join(one, 'gone.md'), isFound: false })
})

test('files that version 1 handed over are found wherever the workspace is, however their accents are stored', () => {
  const [old, now] = [folderIn(tmpdir()), folderIn(tmpdir())]
  // In NFD, the Ü is a U followed by a combining mark, as some file systems return it. Below, it
  // is asked for as NFC, a single character.
  const named = 'Übersicht.pdf'.normalize('NFD')
  mkdirSync(path.join(old, '.tesselwick'))
  recordMovedOutputs(old, [
    { chat: 'trip', name: `output/${named}`, to: path.join(old, 'Files/Trip', named) },
    { chat: 'trip', name: 'output/out', to: path.dirname(old) },
  ])
  // Only the data folder with the record moves, so the path recorded below `old` has to come out
  // below `now`.
  renameSync(path.join(old, '.tesselwick'), path.join(now, '.tesselwick'))
  const place = (relative: string) => movedOutputOf({ chatId: 'trip', relative, rootDir: now })
  expect(place(`output/${named.normalize('NFC')}`)).toBe(path.join(now, 'Files/Trip', named))
  expect(place('output/out')).toBeUndefined()
})

test('a database’s log never ends up next to another database', () => {
  const [from, to] = [folderIn(tmpdir()), folderIn(tmpdir())]
  // `alone.db-wal` comes without its database, but must not land beside the other `alone.db` and
  // gets a number too. `half.db` keeps its name, as the log already there is its own.
  write(from, { 'a/taken.db': '1', 'a/taken.db-wal': '1', 'a/free.db': '1', 'a/free.db-wal': '1', 'a/alone.db-wal': '1', 'a/half.db': '1' })
  // An interrupted move had already brought one of the logs.
  write(to, { '.tesselwick/a': '', 'a/taken.db': '2', 'a/alone.db': '2', 'a/half.db-wal': '1' })
  moveTheRest({ aside: `${from}.gone`, from, noteMoves() {}, to })
  const arrived = ['alone 2.db-wal', 'free.db', 'free.db-wal', 'half.db', 'half.db-wal', 'taken 2.db', 'taken 2.db-wal']
  expect(filesIn(path.join(to, 'a'))).toEqual([...arrived, 'alone.db', 'taken.db'].toSorted())
  expect(filesIn(from)).toEqual([])
})
