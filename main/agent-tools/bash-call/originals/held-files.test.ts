/*
 * Checks, on real files in temporary folders, what is reported about a command's effect on the
 * files held for it. A test writes files, calls `hold` with a call number, changes the disk the
 * way a command would, and compares what `changed` returns for that number. What the person or the
 * app does meanwhile is first done on disk and then told through `take`, in that order. Slowness
 * is simulated by passing a clock that jumps at each reading, so no test waits for a real limit.
 * Nothing is shared between tests, as each makes its own folder and its own holder.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { OldContent } from '../../../shell/file-system/original-keeping-fs.ts'
import { createHeldFiles, NO_CHANGES, seenAt, type Changes } from './held-files.ts'
import { createLargeFiles } from './large-files.ts'

/**
 * Earlier content comes either as bytes or as a copy on disk. A copy is read only when this runs,
 * so it still has to exist by then.
 */
const textOf = (content: OldContent) => String('file' in content ? readFileSync(content.file) : Buffer.from(content))

/**
 * Each call gives a separate folder, so a test can call this again for a trash or another place
 * outside what is held. The removal at the end has no `force`, so it fails if a test has removed
 * or moved the folder itself.
 */
function openFolder() {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'held-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // Makes missing parent folders too, so writing `new/made` also creates the folder `new`.
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    writeFileSync(path.join(folder, name), text)
  }
  // Keyed by relative path, so a file that is listed twice keeps only its last entry. A file whose
  // earlier content is unknown stays in the result as `undefined`.
  const texts = ({ changed }: Changes) =>
    Object.fromEntries(changed.map(({ content, file }) => [path.relative(folder, file), content && textOf(content)]))
  return { folder, texts, write }
}

test('each command gets the files as they were before it, even if two run at the same time', () => {
  const { folder, texts, write } = openFolder()
  write('a.txt', 'one')
  write('b/c.txt', 'other')
  write('gone.txt', 'gone')
  const files = createHeldFiles()
  files.hold(1, [folder])
  write('a.txt', 'two')
  // The second place lies inside the first, and the result still has each file once. This call
  // starts when `a.txt` says "two", so that is its earlier content, while call 1 keeps "one".
  files.hold(2, [folder, path.join(folder, 'b')])
  write('a.txt', 'six')
  rmSync(path.join(folder, 'gone.txt'))
  expect(texts(files.changed(1))).toEqual({ 'a.txt': 'one', 'gone.txt': 'gone' })
  expect(texts(files.changed(2))).toEqual({ 'a.txt': 'two', 'gone.txt': 'gone' })
  // An answer is given once: asking again for the same call finds nothing.
  expect(files.changed(2)).toEqual(NO_CHANGES)
})

test('a file that somebody’s build removes while the folder is being read is not attributed to the command', () => {
  const { folder, write } = openFolder()
  write('passing.s', 'one')
  let times = 0
  // The clock serves as a hook into the middle of `hold`. It returns 0 each time, so no time seems
  // to pass and the limit plays no part.
  const files = createHeldFiles(() => {
    // Files are read after the folder was listed.
    if (++times === 3) rmSync(path.join(folder, 'passing.s'))
    return 0
  })
  files.hold(1, [folder])
  // Without a third reading the file would never be removed, and the next check would pass without
  // testing anything.
  expect(times).toBeGreaterThan(2)
  expect(files.changed(1)).toEqual(NO_CHANGES)
})

test('notices a program that resets the times of the files it changed', () => {
  const { folder, texts, write } = openFolder()
  write('a.txt', 'one')
  const { atime, mtime } = statSync(path.join(folder, 'a.txt'))
  const files = createHeldFiles()
  files.hold(1, [folder])
  // "one" and "two" are equally long, and the next line puts the modification time back, so
  // neither size nor that time in milliseconds gives the change away. Setting file times still
  // moves the inode's change time.
  write('a.txt', 'two')
  utimesSync(path.join(folder, 'a.txt'), atime, mtime)
  expect(texts(files.changed(1))).toEqual({ 'a.txt': 'one' })
  expect(readFileSync(path.join(folder, 'a.txt'), 'utf8')).toBe('two')
})

test('if the disk is too slow, returns the files that were named', () => {
  const { folder, texts, write } = openFolder()
  write('named.txt', 'named')
  write('b/c.txt', 'other')
  let clock = 0
  const files = createHeldFiles(() => (clock += 1100))
  // The folder is given first, yet with 1.1 seconds passing at each reading it is the named file
  // whose content is kept. The change to `b/c.txt` goes unreported.
  files.hold(1, [path.join(folder, 'b'), path.join(folder, 'named.txt')])
  write('named.txt', 'x')
  write('b/c.txt', 'x')
  expect(texts(files.changed(1))).toEqual({ 'named.txt': 'named' })
})

test('reports what programs move and create by its kind, and each folder once', () => {
  const { folder, texts, write } = openFolder()
  const at = (name: string) => path.join(folder, name)
  for (const name of ['songs/a.txt', 'songs/b.txt', 'plan.txt', 'draft.txt']) write(name, name)
  const files = createHeldFiles()
  files.hold(1, [folder])
  renameSync(at('songs'), at('lieder'))
  // Reported as a move from `songs/b.txt`, its place when the command began, and not from
  // `lieder`, where it was only in between.
  renameSync(at('lieder/b.txt'), at('b.txt'))
  // This overwrites `plan.txt`, so one step gives both a move and a changed file with its old
  // content.
  renameSync(at('draft.txt'), at('plan.txt'))
  write('new/one.txt', 'one')
  // `songs` is free again after the move, so the new folder at that path counts as made, although
  // a folder of that name was held.
  write('songs/one.txt', 'one')
  const changes = files.changed(1)
  expect(texts(changes)).toMatchObject({ 'plan.txt': 'plan.txt' })
  expect(changes.made).toEqual([at('new'), at('songs')])
  expect(new Map(changes.moved.map(({ from, to }) => [path.relative(folder, from), path.relative(folder, to)]))).toEqual(
    new Map([
      ['songs', 'lieder'],
      ['songs/b.txt', 'b.txt'],
      ['draft.txt', 'plan.txt'],
    ]),
  )
})

test('moving a folder from one named place to another counts as one move', () => {
  const { folder, write } = openFolder()
  const [from, to] = ['songs', 'choir/songs'].map((name) => path.join(folder, name))
  write('songs/a.txt', 'a')
  write('choir/b.txt', 'b')
  const files = createHeldFiles()
  // `to` doesn't exist yet. A place may be named before there is anything in it.
  files.hold(1, [from, to])
  renameSync(from, to)
  expect(files.changed(1)).toEqual({
    changed: [],
    made: [],
    moved: [{ from, to }],
    partly: [],
    touched: new Map([
      [path.join(to, 'a.txt'), 'created'],
      [path.join(from, 'a.txt'), 'deleted'],
    ]),
  })
})

test('lists what was written, made or removed, also into the trash by the agent, but not what only got other permissions or the person did', () => {
  const { folder, write } = openFolder()
  const at = (name: string) => path.join(folder, name)
  for (const name of ['changed', 'gone', 'binned', 'again', 'same', 'mode', 'mine', 'trashed']) write(name, 'old')
  const files = createHeldFiles()
  files.hold(1, [folder])
  const trash = openFolder().folder
  for (const name of ['binned', 'again', 'trashed']) {
    renameSync(at(name), path.join(trash, name))
    // Only `trashed` is the person's doing, so it must be missing below. `binned` counts as
    // deleted, and `again`, which is written anew afterwards, as changed.
    files.take({ from: at(name), to: path.join(trash, name), isTrashed: true, isAgents: name !== 'trashed' })
  }
  for (const name of ['changed', 'again', 'new/made']) write(name, 'newer')
  rmSync(at('gone'))
  chmodSync(at('mode'), 0o700)
  // Has to be read before the write, and `seen` after it, so that the two describe the file on
  // either side of the person's save.
  const was = seenAt(at('mine'))
  write('mine', 'newer')
  files.take({ at: at('mine'), saved: { bytes: Buffer.from('newer'), seen: seenAt(at('mine'))!, was } })
  const { touched } = files.changed(1)
  expect(Object.fromEntries(Array.from(touched, ([file, change]) => [path.relative(folder, file), change]))).toEqual({
    changed: 'changed',
    again: 'changed',
    'new/made': 'created',
    gone: 'deleted',
    binned: 'deleted',
  })
})

test('after a new start, or beyond its limits, file times tell what has changed, and that comes without its earlier content', async () => {
  const { folder, texts, write } = openFolder()
  const at = (name: string) => path.join(folder, name)
  for (const name of ['same.txt', 'old/changed.txt', 'old/same.txt']) write(name, 'old')
  // Puts the first writes clearly before `since`, as only file times separate old files from new
  // ones here.
  await setTimeout(100)
  let clock = 0
  const late = createHeldFiles(() => (clock += 1100))
  late.hold(1, [folder])
  // Adding 1100 to -Infinity leaves it as it is, so the clock stands still from here on. `hold`
  // ran out of time, but the question doesn't.
  clock = -Infinity
  const asked = { places: [folder], since: Date.now() }
  write('old/changed.txt', 'newer')
  for (const name of ['old/new.txt', 'made/new.txt']) write(name, 'new')
  // The first has never heard of call 1, as after a restart, and the second gave up while holding.
  // Both must give the same answer from `asked` alone.
  for (const files of [createHeldFiles(), late]) {
    const changes = files.changed(1, asked)
    expect(texts(changes)).toEqual({ 'old/changed.txt': undefined })
    expect(changes.made.toSorted()).toEqual([at('made'), at('old/new.txt')])
    expect(changes).toMatchObject({ moved: [], partly: [folder] })
    expect(changes.touched).toEqual(
      new Map([
        [at('old/changed.txt'), 'changed'],
        [at('old/new.txt'), 'created'],
        [at('made/new.txt'), 'created'],
      ]),
    )
  }
})

test('what the person saves, creates and moves during a command is not attributed to it, and comes back if the command removes it', () => {
  const { folder, texts, write } = openFolder()
  const at = (name: string) => path.join(folder, name)
  for (const name of ['mine.txt', 'gone.txt', 'both.txt', 'songs/a.txt', 'old.txt']) write(name, 'old')
  const files = createHeldFiles()
  files.hold(1, [folder])
  const save = (name: string, text: string) => {
    const was = seenAt(at(name))
    write(name, text)
    files.take({ at: at(name), saved: { bytes: Buffer.from(text), seen: seenAt(at(name))!, was } })
  }
  save('mine.txt', 'by the person')
  save('gone.txt', 'by the person')
  write('both.txt', 'by the program')
  // The program wrote first, so `was` no longer matches what was held. The file still counts as
  // changed by the command, with "old" as its earlier content.
  save('both.txt', 'by the program and the person')
  write('new/made.txt', 'made')
  files.take({ at: at('new') })
  renameSync(at('songs'), at('lieder'))
  files.take({ from: at('songs'), to: at('lieder') })
  const other = openFolder()
  other.write('from elsewhere.txt', 'moved')
  renameSync(path.join(other.folder, 'from elsewhere.txt'), at('from elsewhere.txt'))
  files.take({ from: path.join(other.folder, 'from elsewhere.txt'), to: at('from elsewhere.txt') })
  renameSync(at('old.txt'), at('older.txt'))
  files.take({ from: at('old.txt'), to: at('older.txt') })
  // The command removes what the person saved, so the content to bring back is theirs and not the
  // "old" that was held.
  rmSync(at('gone.txt'))
  const changes = files.changed(1)
  expect(texts(changes)).toEqual({ 'both.txt': 'old', 'gone.txt': 'by the person' })
  expect(changes).toMatchObject({ made: [], moved: [], partly: [] })
})

test('what the person puts in the place of a changed or removed file is kept beside it, and what they trash is not the command’s doing', () => {
  const { folder, write } = openFolder()
  const at = (name: string) => path.join(folder, name)
  for (const name of ['edited.txt', 'gone.txt', 'trashed.txt', 'songs/a.txt']) write(name, 'old')
  write('mine.txt', 'mine')
  const files = createHeldFiles()
  files.hold(1, [folder])
  write('edited.txt', 'by the program')
  const was = seenAt(at('edited.txt'))
  write('edited.txt', 'by both')
  files.take({ at: at('edited.txt'), saved: { bytes: Buffer.from('by both'), seen: seenAt(at('edited.txt'))!, was } })
  rmSync(at('gone.txt'))
  renameSync(at('mine.txt'), at('gone.txt'))
  files.take({ from: at('mine.txt'), to: at('gone.txt') })
  const trash = openFolder().folder
  for (const name of ['trashed.txt', 'songs']) {
    renameSync(at(name), path.join(trash, name))
    files.take({ from: at(name), to: path.join(trash, name), isTrashed: true })
  }
  write('trashed.txt', 'new')
  files.take({ at: at('trashed.txt') })
  for (const name of ['edited.txt', 'gone.txt', 'trashed.txt']) rmSync(at(name))
  // Not `texts`, since `edited.txt` and `gone.txt` are each listed twice: with the content from
  // before the command, and with what the person put there later.
  const changed = files.changed(1).changed.map(({ content, file, left }) => [path.relative(folder, file), content && textOf(content), left])
  expect(changed).toEqual([
    ['edited.txt', 'old', ''],
    ['gone.txt', 'old', null],
    ['edited.txt', 'by both', undefined],
    ['gone.txt', 'mine', undefined],
    ['trashed.txt', 'new', undefined],
  ])
})

test('large files are held where the command may write and no build can make them again, for as long as the disk is fast', () => {
  const { folder, write } = openFolder()
  const large = [
    'build/app.o',
    'cache/a.bin',
    'closed/chat.jsonl',
    'env/lib/torch.so',
    'film.mov',
    'notes/build/1.mov',
    'notes/build/2.mov',
    'notes/build/3.mov',
  ]
  for (const name of ['Makefile', 'cache/CACHEDIR.TAG', 'env/pyvenv.cfg', ...large]) write(name, name)
  // Lengthens the files to 11 million bytes without writing that much. The added part reads as
  // zeros.
  for (const name of large) truncateSync(path.join(folder, name), 11_000_000)
  const heldOf = (places: readonly string[], clock?: () => number) => {
    const held: string[] = []
    const hold = (file: string) => void held.push(path.relative(folder, file))
    createHeldFiles(clock, { ...createLargeFiles(), hold }).hold(1, places, { closed: [path.join(folder, 'closed')], folder })
    return held.toSorted()
  }
  // The first four are left out: beside a Makefile, in a tagged cache, in a closed place and in a
  // Python environment. `notes/build` has the name of a build folder but no Makefile next to it,
  // so its files are held.
  expect(heldOf([folder])).toEqual(large.slice(4))
  let clock = 0
  const named = large.slice(4).map((name) => path.join(folder, name))
  // With 800 ms passing at each reading, time runs out after two of the four files, even though
  // all are named.
  expect(heldOf(named, () => (clock += 800))).toHaveLength(2)
})

test('a large file that goes to the trash while a command runs is let go, so that emptying the trash frees space', () => {
  const { folder, write } = openFolder()
  const at = (name: string) => path.join(folder, name)
  write('film.mov', 'film')
  truncateSync(at('film.mov'), 11_000_000)
  const letGo = vi.fn<() => void>()
  const hold = (real: string) => ({ real, find: () => real, letGo })
  const files = createHeldFiles(undefined, { ...createLargeFiles(), hold })
  files.hold(1, [folder], { closed: [], folder })
  // The trash lies inside the held folder, so the file is still within the command's places after
  // the move. It is `isTrashed` that has it let go.
  mkdirSync(at('.trash'))
  renameSync(at('film.mov'), at('.trash/film.mov'))
  files.take({ from: at('film.mov'), to: at('.trash/film.mov'), isTrashed: true })
  expect(letGo).toHaveBeenCalledTimes(1)
  files.letGo(1)
  // Ending the call must not let go of the same copy a second time.
  expect(letGo).toHaveBeenCalledTimes(1)
})
