/*
 * Checks which files are attributed to a shell call, by doing the work in plain file operations
 * instead of running the command. `touchesOf` looks at the watched places, does the work, looks
 * again, and hands the difference to `fileTouches` together with the command's text. `workedIn`
 * wraps this for a fresh disk and turns the result into short strings of change, path and source,
 * which most tests compare. Where the system's own reports are checked, hand-made journal entries
 * go straight to `filesTouchedBy` instead.
 */
import { mkdirSync, renameSync, rmSync, utimesSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { CHAT, createChatDisk } from '../../../shell/file-system/chat-disk.fixture.ts'
import { parseCommand } from '../shell-parser.ts'
import type { Change, What } from '../../../shell/changes/journal.ts'
import { filesTouchedBy } from './changed-files.ts'
import { fileTouches, type Watch, watchCall, watchChatFolders } from './file-touches.ts'
import { lookAround } from './look-around.ts'
import { pathsNamedIn } from './named-paths.ts'

/** Looks at the watched places before and after `work`. */
async function touchesOf(watch: Watch, command: string, work: () => void) {
  // This look has to be over before the work begins, since `changedSince` reports what differs
  // from it.
  const changedSince = await lookAround(watch.places, watch.mayRead)
  work()
  return fileTouches(watch, { command, touched: await changedSince() })
}

/**
 * Gives a test its own disk, with a work folder and one shared folder that commands can name as
 * `$TESSELWICK_FILES`.
 */
function workedIn() {
  const disk = createChatDisk()
  const files = disk.at('Tesselwick/Files')
  mkdirSync(files, { recursive: true })
  const from = { home: disk.home, shared: [files], variables: { TESSELWICK_FILES: files }, work: disk.work }
  // Files that a test prepares get a time one minute back, so that writing to them during the work
  // changes their time even if both happen within the same tick of the clock.
  const old = new Date(Date.now() - 60_000)
  const write = (file: string, text = 'x') => {
    disk.write(file, text)
    utimesSync(file, old, old)
    return file
  }
  /** Reports what a command touched while it did `work`. */
  const touched = async (command: string, work: () => void = () => {}) => {
    // The command is only parsed, so every change on the disk comes from `work`. Without any work,
    // the result shows what the command's text alone gives away.
    const watch = watchCall(await parseCommand(command), from)
    const { files: found, moreFiles } = await touchesOf(watch, command, work)
    const shown = found.map((touch) =>
      `${touch.change} ${path.relative(disk.home, touch.path)} ${touch.via}`.replace('.tesselwick/work/one/a-chat', 'work'),
    )
    // Files beyond those listed by name become one last entry, such as `30 more`.
    return moreFiles ? [...shown, `${moreFiles} more`] : shown
  }
  return { disk, files, touched, write, inWork: (...names: string[]) => path.join(disk.work, ...names) }
}

test('reports files created, changed, removed and moved in the work folder, but not temporary ones', async () => {
  const { disk, inWork, touched, write } = workedIn()
  for (const name of ['changed', 'removed', 'moved', 'same', '.versions/a/v1']) write(inWork(name))
  const found = await touched('./do-it', () => {
    disk.write(inWork('new/deep/file'), 'x')
    disk.write(inWork('changed'), 'more')
    rmSync(inWork('removed'))
    // A move shows as two files, the old path deleted and the new one created. The file keeps its
    // old time when renamed, so only its new path can give it away.
    renameSync(inWork('moved'), inWork('there'))
    // None of these may appear in the result. By the rules of `isTheWork`, `x.tmp` drops out for
    // its own name, and `.git/index` for the folder above it.
    for (const noise of ['node_modules/a/b', '.git/index', '.versions/a/v2', 'tool-output/bg_1.log', 'x.tmp'])
      disk.write(inWork(noise), 'x')
  })
  // Sorted, as the order in which files are found isn't part of what is checked.
  expect(found.toSorted()).toEqual([
    'changed work/changed disk',
    'created work/new/deep/file disk',
    'created work/there disk',
    'deleted work/moved disk',
    'deleted work/removed disk',
  ])
})

test('in shared folders, only files named by the call are attributed to it', async () => {
  const { disk, files, touched, write } = workedIn()
  // Only `plan.md` exists from the start. `other.md` is just a path here, which `both` creates.
  const [plan, other] = [write(path.join(files, 'plan.md')), path.join(files, 'other.md')]
  const both = () => [plan, other].forEach((file) => disk.write(file, String(Math.random())))
  // Both files change, but the command names neither of them nor their folder.
  expect(await touched('make it', both)).toEqual([])
  rmSync(other)
  // The name is found inside a quoted argument once its variable is filled in. `other.md` is
  // written at the same moment and still isn't reported.
  expect(await touched('python3 up.py "$TESSELWICK_FILES/plan.md"', both)).toEqual(['changed Tesselwick/Files/plan.md disk'])
  // Going into the folder makes everything there count, so `other.md` is reported without being
  // named. A `cd` inside a `case` branch counts as well, although nothing tells whether that
  // branch would run.
  for (const command of ['cd $TESSELWICK_FILES && make', 'case $1 in *) cd $TESSELWICK_FILES && make ;; esac']) {
    // Taken away again, or the second round would report it as changed instead of created.
    rmSync(other)
    expect((await touched(command, both)).toSorted()).toEqual([
      'changed Tesselwick/Files/plan.md disk',
      'created Tesselwick/Files/other.md disk',
    ])
  }
  const month = path.join(files, 'May 2026')
  mkdirSync(month)
  expect(await touched('cd "${TESSELWICK_FILES}/May 2026" && echo > a.txt', () => disk.write(path.join(month, 'a.txt'), ''))).toEqual([
    'created Tesselwick/Files/May 2026/a.txt disk',
  ])
})

test('a reader’s text shows what it read', async () => {
  const { disk, files, inWork, touched, write } = workedIn()
  write(path.join(files, 'plan.md'))
  // Nothing changes on the disk here, so the source is `command`. `missing` is named as well, but
  // no such file exists.
  expect(await touched('cat $TESSELWICK_FILES/plan.md missing | head -3')).toEqual(['read Tesselwick/Files/plan.md command'])
  write(path.join(files, 'May 2026/the plan.md'))
  for (const name of ['"$TESSELWICK_FILES/May 2026/the plan.md"', "$TESSELWICK_FILES/'May 2026'/the\\ plan.md"])
    expect(await touched(`head -3 ${name}`)).toEqual(['read Tesselwick/Files/May 2026/the plan.md command'])
  write(inWork('a'))
  // A file that is named three times and also changed gives a single entry, in which the change
  // wins over the read.
  expect(await touched('cat a a; rg -c x "a"', () => disk.write(inWork('a'), 'changed'))).toEqual(['changed work/a disk'])
  // Web addresses and plain words such as `v1` are left out, while `and/or` passes for a path. The
  // quoted name comes first although it stands later in the text.
  expect(pathsNamedIn('see https://x.org/a.b //cdn.x/y ./a/b.txt, "My Docs/c d.pdf" notes.md v1 and/or')).toEqual([
    'My Docs/c d.pdf',
    './a/b.txt',
    'notes.md',
    'and/or',
  ])
  // A command inside a quoted argument is searched, too. Other finds are allowed beside these two.
  expect(pathsNamedIn('sh -c "cp /a/b.txt ~/c.txt"')).toEqual(expect.arrayContaining(['/a/b.txt', '~/c.txt']))
})

const original = { id: '1', size: 1, mode: 0o644, written: 1 }
// Each row gives reports in the order in which they happened, and the files expected from them.
// Steps in between don't show: `tmp` was moved over `a`, so only `a` counts, as changed. A moved
// folder is reported by its files, including `d`, which has no report of its own.
test.each<[what: string, changes: (at: (name: string) => string) => What[], touched: string[]]>([
  [
    'changed in place, made and removed',
    (at) => [{ changed: at('a'), original }, { made: at('b') }, { removed: at('gone'), original }, { made: at('failed') }],
    ['changed a', 'created b', 'deleted gone'],
  ],
  [
    'written anew and moved over the old one',
    (at) => [{ made: at('tmp') }, { removed: at('a'), original }, { moved: at('tmp'), to: at('a'), id: '2' }],
    ['changed a'],
  ],
  ['made and removed again', (at) => [{ made: at('gone') }, { removed: at('gone'), original }], []],
  [
    'changed in a folder that then moved',
    (at) => [
      { changed: at('old/c'), original },
      { moved: at('old'), to: at('new'), id: '3', isFolder: true },
    ],
    ['created new/c', 'created new/d', 'deleted old/c', 'deleted old/d'],
  ],
  ['needed by programs only', (at) => [{ made: at('node_modules/x') }, { changed: at('.git/index'), original }], []],
])('the system’s reports show files that were %s', async (_, changes, touched) => {
  const disk = createChatDisk()
  const at = (name: string) => path.join(disk.work, name)
  // These files are there in the end, whatever a row reports. `failed` isn't among them, so the
  // report that it was made comes to nothing.
  for (const name of ['a', 'b', 'new/c', 'new/d', 'node_modules/x', '.git/index']) disk.write(at(name), 'x')
  const noted = changes(at).map((what): Change => ({ ...what, call: 'prt_1', time: 1 }))
  const found = Array.from(await filesTouchedBy(noted), ([file, change]) => `${change} ${path.relative(disk.work, file)}`)
  expect(found.toSorted()).toEqual(touched)
})

test('reports a skill created in the skills folder, whatever path the command used', async () => {
  const disk = createChatDisk()
  for (const [name, command] of Object.entries({
    one: 'cat > "$TESSELWICK_WORKSPACE_SKILLS/one/SKILL.md"',
    two: 'cd $TESSELWICK_WORKSPACE_SKILLS && mkdir two && cat > two/SKILL.md',
  })) {
    // One command names the file by its full path, the other by a relative one after `cd`. Both
    // have to lead to the same place in the skills folder.
    const watch = await watchChatFolders(CHAT, await parseCommand(command))
    const file = disk.at('Tesselwick/Skills', name, 'SKILL.md')
    expect((await touchesOf(watch, command, () => void disk.write(file, 'x'))).files).toMatchObject([{ change: 'created', path: file }])
  }
})

test('a folder with thousands of files is reported in time, and a call’s first hundred files by name', async () => {
  const { disk, inWork, touched, write } = workedIn()
  for (let each = 0; each < 5000; each++) write(inWork('many', String(each)))
  // Done before the clock starts. It checks that a named file is found among the 5000.
  expect(await touched('rm many/0', () => rmSync(inWork('many/0')))).toEqual(['deleted work/many/0 disk'])
  // The time measured covers parsing the command and both looks at the 4999 files that are left.
  const began = performance.now()
  const found = await touched('./do-it', () => {
    rmSync(inWork('many/1'))
    disk.write(inWork('new.txt'), 'x')
  })
  expect(found).toEqual(['created work/new.txt disk', 'deleted work/many/1 disk'])
  expect(performance.now() - began).toBeLessThan(5000)
  // Removed before the next call is watched, so that these deletions don't count among its files.
  rmSync(inWork('many'), { recursive: true })
  const many = await touched('./do-it', () => {
    for (let each = 0; each < 130; each++) disk.write(inWork('some', String(each)), 'x')
  })
  // Of 130 new files, 100 are listed by name, and the last entry stands for the other 30, which
  // makes 101.
  expect([many.length, many.at(-1)]).toEqual([101, '30 more'])
}, 30_000)

test('a call with very many words or symbols is checked as quickly as any other', async () => {
  const { files, touched } = workedIn()
  // Processor time of this thread, not time on the clock, so that other work on the machine can't
  // make the test fail. It comes in microseconds, hence the division by 1000 below.
  const began = process.threadCpuUsage()
  // A search that started anew at each of the 100,000 dots would take far too long. The full stop
  // after `a.txt` isn't part of the name.
  expect(pathsNamedIn(`${'.'.repeat(100_000)}x ./a.txt.`)).toContain('./a.txt')
  // None of these files exist, so 8000 names have to be checked and none reported.
  const names = Array.from({ length: 8000 }, (_, index) => path.join(files, `${index}.txt`))
  expect(await touched(`touch ${names.join(' ')}`)).toEqual([])
  const { user } = process.threadCpuUsage(began)
  expect(user / 1000).toBeLessThan(4000)
}, 60_000)
