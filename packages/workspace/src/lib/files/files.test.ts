/*
 * Runs the helpers for records, whole reads, replacements, write-once files and folders against a
 * real temporary folder, since what matters here is how they treat a real disk. Where a helper has
 * an asynchronous and a synchronous form, several tests put both through the same case, so the two
 * can't drift apart. Many tests end by listing the folder, which shows that no temporary file was
 * left behind. A new folder is made before each test, so no test depends on another's files.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { runAsAnother } from '../../../../../tests/another-account.ts'
import { makeFolderInData, makeFolderInDataSync } from './data-folder.ts'
import { isFileManagerRecord, keptByNameOnly, removeFolderLeftEmpty } from './found-files.ts'
import { readJsonRecord, readJsonRecordSync, updateJsonRecord, updateJsonRecordSync } from './json-record.ts'
import { readWhole, readWholeNow } from './read-whole.ts'
import { replaceOwnFile, replaceOwnFileSync, temporaryFileFor } from './replace-file.ts'
import { readLinesFrom } from './whole-lines.ts'
import { writeOnce } from './write-once.ts'

/**
 * Exists and is empty when a test starts. Several tests compare its whole listing, so nothing else
 * may be put there beforehand.
 */
let folder: string
/**
 * Its parent `deep` doesn't exist yet, so a test that writes here also checks that missing folders
 * are created.
 */
let file: string
beforeEach(() => {
  folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'files-')))
  file = path.join(folder, 'deep', 'record.json')
})

// Opening a pipe that nobody writes to normally blocks, so a reader that opened it like an
// ordinary file would hang here instead of failing.
test('a pipe or a huge file in place of one that is read whole gives an error with its name', async () => {
  const [pipe, huge] = ['pipe', 'huge'].map((name) => path.join(folder, name))
  execFileSync('mkfifo', [pipe])
  writeFileSync(huge, '')
  // Gives the file its size without writing that many bytes.
  truncateSync(huge, 500_000_000)
  for (const [place, code] of [
    [pipe, 'EISDIR'],
    [huge, 'EFBIG'],
  ]) {
    // One matcher serves for the rejection, the thrown error and the `cause` of an unreadable
    // record, so all of them must carry the same code and name the place.
    const error = expect.objectContaining({ code, message: expect.stringContaining(place) })
    await expect(readWhole(place)).rejects.toEqual(error)
    expect(() => readWholeNow(place)).toThrow(error)
    expect([await readJsonRecord(place), readJsonRecordSync(place)]).toEqual(Array(2).fill({ kind: 'unreadable', cause: error }))
    await expect(updateJsonRecord(place, () => ({ a: 1 }))).rejects.toThrow('left as it is')
  }
})

// A field that an update doesn't return stays as it was, and one returned as `undefined` is
// removed.
test('simultaneous updates build on each other, and other fields stay', async () => {
  await updateJsonRecord(file, () => ({ kept: { a: 1 }, gone: true, count: 0 }))
  // All twenty updates start before any is awaited. If two of them read the same count, one step
  // would be lost and the result would be below 20.
  const counting = Array.from({ length: 20 }, () => updateJsonRecord(file, ({ count }) => ({ count: Number(count) + 1 })))
  await Promise.all(counting)
  // The strict comparison matters: a plain one would also accept a `gone` field that is still
  // there with the value `undefined`.
  expect(await updateJsonRecord(file, () => ({ gone: undefined }))).toStrictEqual({ kept: { a: 1 }, count: 20 })
  expect(updateJsonRecordSync(file, () => ({ count: 21 }))).toStrictEqual({ kept: { a: 1 }, count: 21 })
  expect(await readJsonRecord(file)).toStrictEqual({ kind: 'read', record: { kept: { a: 1 }, count: 21 } })
  expect(readdirSync(path.dirname(file))).toEqual(['record.json'])
})

// The link waits at the very name that the replacement will use, so that name has to be the same
// on each call for the same file.
test('a link in place of the temporary file does not redirect a new text', async () => {
  const [notes, other] = ['notes.md', 'other'].map((name) => path.join(folder, name))
  writeFileSync(other, 'mine')
  // The synchronous form is wrapped in an async function so that what it throws arrives as a
  // rejection, too.
  for (const replace of [replaceOwnFile, async (at: string, text: string) => replaceOwnFileSync(at, text)]) {
    symlinkSync(other, temporaryFileFor(notes))
    // The first attempt fails but also clears the link away, which is why the same call succeeds
    // right after it.
    await expect(replace(notes, 'new')).rejects.toThrow('ELOOP')
    await replace(notes, 'new')
    expect([readFileSync(notes, 'utf8'), readFileSync(other, 'utf8'), readdirSync(folder)]).toEqual(['new', 'mine', ['notes.md', 'other']])
  }
})

test('if a workspace’s disk is missing, no other workspace is created in its place', async () => {
  // Not even `Disk` exists, so creating missing parents without a check would build the whole
  // path.
  const chat = path.join(folder, 'Disk/.tesselwick/chats/one')
  await expect(makeFolderInData(chat)).rejects.toThrow('ENODEV')
  expect(() => makeFolderInDataSync(chat)).toThrow('ENODEV')
  expect(readdirSync(folder)).toEqual([])
  mkdirSync(path.join(folder, 'Disk/.tesselwick'), { recursive: true })
  await makeFolderInData(chat)
  expect(readdirSync(path.dirname(chat))).toEqual(['one'])

  // Whatever else keeps the folder from being read isn't called missing.
  symlinkSync('.tesselwick', path.join(folder, '.tesselwick'))
  // The link leads to itself, so looking it up fails with ELOOP rather than ENOENT.
  await expect(makeFolderInData(path.join(folder, '.tesselwick/chats'))).rejects.toThrow('ELOOP')
})

// Returning `undefined` and returning nothing count as the same: the result is an empty record,
// and not even `deep` is created.
test('an update that changes nothing creates no file', async () => {
  expect(await updateJsonRecord(file, () => undefined)).toEqual({})
  expect(updateJsonRecordSync(file, () => {})).toEqual({})
  expect(readdirSync(folder)).toEqual([])
})

// Cut-off JSON, an array, an empty file and `null` are all unreadable, because only a JSON object
// is a record. An update must then fail and name the file, since merging into an empty record
// would destroy what is there.
test.each(['{"half": ', '[1]', '', 'null'])('a record that contains %j is never overwritten', async (text) => {
  mkdirSync(path.dirname(file))
  writeFileSync(file, text)
  expect((await readJsonRecord(file)).kind).toBe('unreadable')
  expect(readJsonRecordSync(file).kind).toBe('unreadable')
  await expect(updateJsonRecord(file, () => ({ a: 1 }))).rejects.toThrow(file)
  expect(() => updateJsonRecordSync(file, () => ({ a: 1 }))).toThrow(file)
  expect(readFileSync(file, 'utf8')).toBe(text)
})

test('a failed replacement keeps what was there and leaves no temporary file', async () => {
  // A folder with something in it stands at the file's name, so no file can be moved over it.
  mkdirSync(path.join(file, 'inside'), { recursive: true })
  await expect(updateJsonRecord(file, () => ({ a: 1 }))).rejects.toThrow(file)
  // Unlike the update, this doesn't reject although the name is taken by a folder.
  await writeOnce(file, Buffer.from('x'))
  expect(readdirSync(path.dirname(file))).toEqual(['record.json'])
  expect(readdirSync(file)).toEqual(['inside'])
})

// Needs root, because the file is given to a foreign owner and group.
test('a file shared by a group stays shared, whoever writes it', { tags: 'as-root' }, () => {
  const shared = mkdtempSync('/dev/shm/shared-')
  onTestFinished(() => rmSync(shared, { recursive: true }))
  const file = path.join(shared, 'plan.md')
  writeFileSync(file, 'old')
  chownSync(file, 1234, 1500)
  chmodSync(file, 0o660)
  // `mkdtempSync` makes a folder for its owner only, but the other account has to create the
  // replacement in it.
  chmodSync(shared, 0o777)
  const script = `
    import { statSync } from 'node:fs'
    const { replaceOwnFile } = await import(${JSON.stringify(new URL('replace-file.ts', import.meta.url).href)})
    await replaceOwnFile('${file}', 'new', { like: statSync('${file}') })`
  runAsAnother(['--input-type=module', '-e', script], { group: 1500 })
  const { gid, mode } = statSync(file)
  // The replacement is a new file made by the other account. Group and permissions match the old
  // one because `like` hands them over.
  expect([readFileSync(file, 'utf8'), gid, mode & 0o777]).toEqual(['new', 1500, 0o660])
})

test('a file that is written once keeps its first content, even if two writes happen at the same time', async () => {
  await Promise.all([writeOnce(file, Buffer.from('first')), writeOnce(file, Buffer.from('first'))])
  await writeOnce(file, Buffer.from('second'))
  expect(readFileSync(file, 'utf8')).toBe('first')
  // With `repairs`, content that differs from what is given is replaced.
  await writeOnce(file, Buffer.from('whole'), { repairs: true })
  expect(readFileSync(file, 'utf8')).toBe('whole')
  expect(readdirSync(path.dirname(file))).toEqual(['record.json'])
})

test('a line is read once its line feed is there', async () => {
  const log = path.join(folder, 'log')
  writeFileSync(log, 'one\n\n  \nzwö')
  // `end` counts bytes up to the last line feed: 4 for `one`, 1 for the empty line and 3 for the
  // blank one make 8. The unfinished `zwö` waits for the next read.
  expect(await readLinesFrom(log, 0)).toEqual({ lines: ['one'], end: 8 })
  writeFileSync(log, 'one\n\n  \nzwölf\n')
  // Reading goes on at 8. `zwölf` has 6 bytes in UTF-8, because `ö` takes two, and the line feed
  // makes 7, so the end is 15.
  expect(await readLinesFrom(log, 8)).toEqual({ lines: ['zwölf'], end: 15 })
  // A start beyond the end of the file gives no lines and comes back unchanged.
  expect(await readLinesFrom(log, 99)).toEqual({ lines: [], end: 99 })
  await expect(readLinesFrom(folder, 0)).rejects.toMatchObject({ code: 'EISDIR' })
  // More files than are read at a time, some of them missing.
  const reads = Array.from({ length: 12 }, (_, index) => readLinesFrom(index % 2 ? log : `${log}?`, 0).catch(() => 'missing'))
  // Even indexes ask for a name that doesn't exist, so 6 of the 12 reads fail, and they must not
  // hold up the others.
  expect((await Promise.all(reads)).filter((read) => read === 'missing')).toHaveLength(6)
})

test('a folder is deleted if only file managers’ own files are left in it', async () => {
  for (const name of ['.DS_Store', 'Thumbs.db']) writeFileSync(path.join(folder, name), '')
  writeFileSync(path.join(folder, 'mine'), '')
  // One other file is enough to keep everything: the records of the file managers aren't deleted
  // either, so three names remain.
  expect(await removeFolderLeftEmpty(folder)).toBe(false)
  expect(readdirSync(folder)).toHaveLength(3)
  expect(isFileManagerRecord('mine')).toBe(false)
  const emptied = path.join(folder, 'emptied')
  mkdirSync(emptied)
  writeFileSync(path.join(emptied, 'desktop.ini'), '')
  expect(await removeFolderLeftEmpty(emptied)).toBe(true)
  // The folder is gone by now, which gives `false` rather than an error.
  expect(await removeFolderLeftEmpty(emptied)).toBe(false)
})

// The 300 bytes on Windows are below the limit of 1024 under which a file without blocks is still
// an ordinary one. An empty file has nothing to download.
test.each([
  ['darwin', 5000, 0, true],
  ['darwin', 5000, 16, false],
  ['darwin', 0, 0, false],
  ['win32', 300, 0, false],
  ['win32', 5000, 0, true],
  ['linux', 5000, 0, false],
] as const)('on %s, a file of %i bytes in %i blocks exists by name only: %s', (platform, size, blocks, kept) => {
  expect(keptByNameOnly({ size, blocks }, platform)).toBe(kept)
})

test('a file that another program wrote in the meantime is not changed, and no leftovers are next to it', async () => {
  const notes = path.join(folder, 'notes.txt')
  writeFileSync(notes, 'theirs')
  // A refusal by `mayReplace` is reported as `false`, not thrown, and the new text is removed
  // again.
  expect(await replaceOwnFile(notes, 'ours', { mayReplace: () => false })).toBe(false)
  expect([readFileSync(notes, 'utf8'), readdirSync(folder)]).toEqual(['theirs', ['notes.txt']])
  expect(await replaceOwnFile(notes, 'ours', { mayReplace: () => true })).toBe(true)
  expect(readFileSync(notes, 'utf8')).toBe('ours')
})
