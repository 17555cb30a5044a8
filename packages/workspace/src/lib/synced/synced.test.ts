/*
 * Checks a key-value store shared by several computers at three levels: bytes folded in memory,
 * files written and read synchronously, and an open store that follows those files. Two device
 * ids, `here` and `there`, stand for two computers that write to one folder from a single process.
 * The helpers read `domain` and `devicesDir` when they are called, so a test that changes either
 * has to do it before its first write. Sync services and locked files are imitated by cutting,
 * zeroing or renaming files, or putting folders in their place, between two reads.
 */
import {
  appendFileSync,
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmdirSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { beforeEach, expect, test, vi } from 'vitest'
import type * as foundFiles from '../files/found-files.ts'
import { inTurn } from '../files/turns.ts'
import { newDeviceId } from '../ids/device-id.ts'
import { applySyncedOps, foldSyncedFiles } from './synced-files.ts'
import { SyncedFold } from './synced-fold.ts'
import { recordsFor, type SyncedOp } from './synced-lines.ts'
import { openSyncedStore } from './synced-store.ts'

/** The sizes of files that a sync service hasn't downloaded yet. */
const toDownload = new Set<number>()
// Keeps the module's other functions and replaces this one check, so that a test can declare a
// file not downloaded without a real sync service.
vi.mock('../files/found-files.ts', async (original) => ({
  ...(await original<typeof foundFiles>()),
  // A file is recognized by its size alone, so a test that adds a size must make sure that no
  // other file in its folder has the same one.
  keptByNameOnly: ({ size }: { size: number }) => toDownload.has(size),
}))

const here = newDeviceId()
const there = newDeviceId()
let domain: string
let devicesDir: string
beforeEach(() => {
  domain = 'things'
  devicesDir = path.join(mkdtempSync(path.join(tmpdir(), 'synced-')), 'devices')
})
/**
 * Goes through the files without an open store. Passing `now` fixes the clock, which lets a test
 * decide which computer's line is newer.
 */
const apply = (ops: SyncedOp[], device = here, now?: number) => applySyncedOps({ device, devicesDir, domain, ops, now })
const fileOf = (device: string) => path.join(devicesDir, device, `${domain}.jsonl`)
const fold = () => foldSyncedFiles({ devicesDir, domain })
const standing = () => Object.fromEntries(fold().entries())

// Deleting a key that was never set must not even create the device's file, hence the ENOENT.
test('an operation that would change nothing writes nothing', () => {
  expect(apply([{ t: 'del', key: 'a' }])).toEqual([])
  expect(() => readFileSync(fileOf(here))).toThrow('ENOENT')
  const twice: SyncedOp[] = [
    { t: 'set', key: 'a', value: { b: [1] } },
    { t: 'set', key: 'a', value: { b: [1] } },
    { t: 'set', key: 'c', value: null },
    { t: 'del', key: 'c' },
  ]
  // The second set of `a` equals the first and is dropped. Both operations on `c` are written
  // although they cancel out, because each one changes what the operation before it left. The
  // other computer then gets an empty list, since it has read the same value for `a` from this
  // computer's file.
  expect(apply(twice)).toEqual(['a', 'c', 'c'])
  expect(apply(twice.slice(0, 2), there)).toEqual([])
  expect(standing()).toEqual({ a: { b: [1] } })
})

// The mode is set to read-only twice, so that both ways of writing, the synchronous one and the
// open store, meet a file that they can't append to as it stands.
test('a file that has become read-only can still be added to', async () => {
  apply([{ t: 'set', key: 'a', value: 1 }])
  chmodSync(fileOf(here), 0o400)
  apply([{ t: 'set', key: 'b', value: 2 }])
  chmodSync(fileOf(here), 0o400)
  const store = await openSyncedStore({ device: here, devicesDir, domain, watch: false })
  await store.apply([{ t: 'set', key: 'c', value: 3 }])
  store.close()
  expect(standing()).toEqual({ a: 1, b: 2, c: 3 })
})

// The other computer's clock is an hour ahead. A line stamped with this computer's own time would
// lose to it, so the new line gets the newest known time plus one millisecond, `ahead + 1`. An
// operation that brings its own time is not moved forward: at `ahead + 1` it is no newer than the
// standing line and is dropped, at `ahead + 2` it wins.
test('a change made here replaces every line that was read, whatever the other computer’s clock said', () => {
  const ahead = Date.now() + 3_600_000
  apply([{ t: 'set', key: 'a', value: 'theirs' }], there, ahead)
  apply([{ t: 'set', key: 'a', value: 'ours' }])
  expect(fold().newest('a')).toMatchObject({ value: 'ours', at: new Date(ahead + 1) })
  expect(apply([{ t: 'set', key: 'a', value: 'imported', at: ahead + 1 }])).toEqual([])
  expect(apply([{ t: 'set', key: 'a', value: 'imported', at: ahead + 2 }])).toEqual(['a'])
})

test('changes of single fields are combined, whatever the order in which they arrive', () => {
  // Returns the line that was just appended, with its line end, so that the lines can be folded
  // later in any order.
  const set = (value: object, device: typeof here, now: number, changed?: string[]) => {
    apply([{ t: 'set', key: 'a', value, ...(changed && { changed }) }], device, now)
    return readFileSync(fileOf(device), 'utf8').trimEnd().split('\n').at(-1)! + '\n'
  }
  const whole = set({ name: 'A', guide: '', old: 1 }, here, 1000)
  const renamed = set({ name: 'B', guide: '', old: 1 }, here, 3000, ['name'])
  // The other computer has read only the first line.
  const [mine, theirs] = [fileOf(here), fileOf(there)]
  // Cutting the file back to its first line hides the rename made at 3000, so the change made at
  // 2000 is based on the line from 1000 alone.
  writeFileSync(mine, whole)
  // `old` is named as changed but missing from the value, which removes that field.
  const guided = set({ name: 'A', guide: 'Words' }, there, 2000, ['guide', 'old'])
  const lines = [whole, renamed, guided]
  for (const order of [
    [0, 1, 2],
    [0, 2, 1],
    [1, 0, 2],
    [1, 2, 0],
    [2, 0, 1],
    [2, 1, 0],
  ]) {
    // Each line is added under a file name of its own, because the order under test is that in
    // which files arrive. In every order, `name` comes from the line at 3000 and `guide` from the
    // one at 2000, and `old` stays removed.
    const known = new SyncedFold()
    for (const index of order) known.add(`${theirs} ${index}`, Buffer.from(lines[index]))
    expect(known.newest('a')).toMatchObject({ at: new Date(3000), value: { name: 'B', guide: 'Words' } })
    expect(known.entries().get('a')).not.toHaveProperty('old')
  }
  // What was changed after the key was deleted brings it back whole.
  const known = new SyncedFold()
  // The delete at 2500 falls between the two lines. The rename at 3000 names one changed field but
  // carries the full value, so `guide` and `old` return with it instead of being lost with the
  // line from 1000.
  known.add('one', Buffer.from(whole + renamed))
  known.add('two', Buffer.from(`${JSON.stringify({ t: 'del', key: 'a', at: new Date(2500), device: there, seq: 7 })}\n`))
  expect(known.newest('a')).toMatchObject({ value: { name: 'B', guide: '', old: 1 } })
})

// In this domain, `guide` is combined when two computers change it without having read each
// other's text, while `name` still goes to the later change.
test('texts that two computers wrote at the same time are both kept until somebody who has read both changes them', () => {
  domain = 'apps'
  const set = (device: typeof here, now: number, value: object, changed: string[]) =>
    apply([{ t: 'set', key: 'a', value, changed }], device, now)
  const guide = () => (fold().newest('a') as { value: object }).value
  set(here, 1000, { name: 'A', guide: 'One' }, ['name', 'guide'])
  const mine = fileOf(here)
  set(here, 2000, { name: 'Mine', guide: 'One, two' }, ['name', 'guide'])
  const later = readFileSync(mine)
  // The line from 2000 is taken away while the other computer writes and is put back afterwards.
  // Both texts are therefore based on 'One', and neither writer has seen the other's.
  writeFileSync(mine, later.subarray(0, later.indexOf('\n') + 1))
  set(there, 3000, { name: 'Theirs', guide: 'One, three' }, ['name', 'guide'])
  writeFileSync(mine, later)
  // The later text comes first, followed by a blank line and the earlier one.
  expect(guide()).toEqual({ name: 'Theirs', guide: 'One, three\n\nOne, two' })
  // By now the writer has read both lines, so its text replaces the combined one instead of being
  // added to it.
  set(there, 4000, { name: 'Theirs', guide: 'One, two, three' }, ['guide'])
  expect(guide()).toEqual({ name: 'Theirs', guide: 'One, two, three' })
})

// The values take two bytes each in UTF-8, so some of the cuts fall inside a character.
test('a file cut at any byte only loses the cut line, and can be continued', () => {
  apply([{ t: 'set', key: 'a', value: 'ä' }])
  apply([{ t: 'set', key: 'b', value: 'ö' }])
  const whole = readFileSync(fileOf(here))
  const first = whole.indexOf('\n') + 1
  for (let size = 0; size < whole.length; size++) {
    writeFileSync(fileOf(here), whole.subarray(0, size))
    // A line counts once its line end is there. At `first - 1` bytes, the JSON of `a` is complete
    // but still isn't read.
    expect(standing()).toEqual(size < first ? {} : { a: 'ä' })
    // What is appended has to start on a new line if the file ends in a cut one. Otherwise `c`
    // would run into the remains and be lost with them.
    apply([{ t: 'set', key: 'c', value: size }])
    // If only the line's end is missing, the next line completes it.
    expect(standing()).toEqual({ ...(size >= first - 1 && { a: 'ä' }), ...(size === whole.length - 1 && { b: 'ö' }), c: size })
  }
})

test('repeated lines, in a copy or after a file shrank, change nothing, and new ones among them count', () => {
  apply([{ t: 'set', key: 'a', value: 1 }])
  apply([{ t: 'set', key: 'a', value: 2 }])
  copyFileSync(fileOf(here), fileOf(here).replace('.jsonl', "-ANN'S PC.jsonl"))
  const bytes = readFileSync(fileOf(here))
  const lines = bytes.toString().split('\n')
  const known = new SyncedFold()
  expect(known.add('one', bytes)).toEqual(new Set(['a']))
  expect(known.add('copy', bytes).size).toBe(0)
  // As long as the bytes read at first, with a different key in the second line. The length can't
  // reveal the change, so the fold has to notice the new line by its content.
  const added = `${lines[0]}\n${lines[1].replace('"a"', '"b"')}\n`
  // A shorter version of a file takes nothing back: what was read from it before stays known.
  expect(known.add('one', Buffer.from(lines[0] + '\n')).size).toBe(0)
  expect(known.add('one', Buffer.from(added))).toEqual(new Set(['b']))
  expect(standing()).toEqual({ a: 2 })
})

// The line for `c` starts where the one for `b` was and is longer. Reading on from the earlier end
// of the file would begin in the middle of it and miss it.
test('what a computer appends to an older version of its file is read, however long that has grown', () => {
  for (const key of ['a', 'b']) apply([{ t: 'set', key, value: 1 }])
  const known = new SyncedFold()
  known.add('one', readFileSync(fileOf(here)))
  truncateSync(fileOf(here), readFileSync(fileOf(here)).indexOf('\n') + 1)
  apply([{ t: 'set', key: 'c', value: 'a longer value than before' }])
  expect(known.add('one', readFileSync(fileOf(here)))).toEqual(new Set(['c']))
})

// Renaming the folder above the data imitates a drive that is unplugged while a store is open.
// Creating the missing folders again would put the change in a place that isn't the drive.
test('a change is refused while the workspace’s disk is missing, and nothing is created in its place', async () => {
  const disk = path.join(path.dirname(devicesDir), 'Disk')
  devicesDir = path.join(disk, '.tesselwick/devices')
  mkdirSync(devicesDir, { recursive: true })
  const store = await openSyncedStore({ device: here, devicesDir, domain, watch: false })
  renameSync(disk, `${disk}, unplugged`)
  expect(() => apply([{ t: 'set', key: 'a', value: 1 }])).toThrow('ENODEV')
  await expect(store.apply([{ t: 'set', key: 'a', value: 1 }])).rejects.toThrow('ENODEV')
  const errors: unknown[] = []
  // Opening still succeeds without the disk. The failure goes to `onError` once, and the path
  // stays absent.
  const later = await openSyncedStore({ device: here, devicesDir, domain, onError: (error) => errors.push(error) })
  expect([existsSync(disk), errors.map(String)]).toEqual([false, [expect.stringContaining('ENODEV')]])
  for (const each of [later, store]) each.close()
})

test('if a sync service creates a file at its full length and fills it later, it is read then', () => {
  for (const key of ['a', 'b', 'c']) apply([{ t: 'set', key, value: 1 }])
  const whole = readFileSync(fileOf(here))
  // The search starts at the second to last byte to skip the final line end, so `second` is where
  // the third line begins.
  const [first, second] = [whole.indexOf('\n') + 1, whole.lastIndexOf('\n', -2) + 1]
  const known = new SyncedFold()
  // Zeros cover the last 9 bytes of the first line and all but the last 9 of the second, which
  // leaves only `c` readable. The next version completes `a` but just 5 bytes at the start of `b`,
  // and the last one completes `b`. Each step must report just the key that became readable,
  // although the length never changes.
  expect(known.add('one', Buffer.from(whole).fill(0, first - 9, second - 9))).toEqual(new Set(['c']))
  expect(known.add('one', Buffer.from(whole).fill(0, first + 5, second - 9))).toEqual(new Set(['a']))
  expect(known.add('one', whole)).toEqual(new Set(['b']))
  expect(known.add('one', whole).size).toBe(0)
})

test('other files are skipped, and a value that could not be read back is refused', () => {
  apply([{ t: 'set', key: 'a', value: 1 }])
  // Four lines to skip: bytes that aren't UTF-8, an operation of an unknown type, an empty line,
  // and JSON that isn't an object.
  appendFileSync(fileOf(here), Buffer.from('\xff\xfe\n{"t":"move"}\n\n[]\n', 'latin1'))
  mkdirSync(fileOf(there), { recursive: true })
  symlinkSync(path.join(devicesDir, here), path.join(devicesDir, newDeviceId()))
  mkdirSync(path.join(devicesDir, 'notes'))
  // The key is renamed to `z` so that it would show up in the result if a folder not named by a
  // device id were read.
  writeFileSync(path.join(devicesDir, 'notes', `${domain}.jsonl`), readFileSync(fileOf(here), 'utf8').replace('"a"', '"z"'))
  expect(standing()).toEqual({ a: 1 })
  const size = readFileSync(fileOf(here)).length
  // JSON has no `undefined`, so the value of `c` would vanish from its line. The whole call is
  // refused before anything is written, including the valid change to `b`.
  expect(() =>
    apply([
      { t: 'set', key: 'b', value: 1 },
      { t: 'set', key: 'c', value: undefined },
    ]),
  ).toThrow('"c"')
  expect(readFileSync(fileOf(here))).toHaveLength(size)
  expect(() => foldSyncedFiles({ devicesDir, domain: '../things' })).toThrow('../things')
})

test('a locked file counts as it was last read, and no change to it is lost silently', () => {
  apply([{ t: 'set', key: 'a', value: 1 }], there)
  apply([{ t: 'set', key: 'b', value: 1 }])
  // A folder in the file's place makes reading fail with an error other than ENOENT, which would
  // mean that there is no file.
  const hold = (file: string) => {
    renameSync(file, `${file}.held`)
    mkdirSync(file)
    return () => {
      rmdirSync(file)
      renameSync(`${file}.held`, file)
    }
  }
  const release = hold(fileOf(there))
  expect(standing()).toEqual({ a: 1, b: 1 })
  // The delete can be written because it goes to this computer's own file, not to the locked one.
  expect(apply([{ t: 'del', key: 'a' }])).toEqual(['a'])
  release()
  expect(standing()).toEqual({ b: 1 })
  hold(fileOf(here))
  // If the own file can't be read, the change has to fail loudly, as nothing can be appended to
  // it.
  expect(() => apply([{ t: 'del', key: 'b' }])).toThrow('EISDIR')
})

// `newest` knows no key here, so the delete has something to delete only because of the set before
// it. It gets the time 6, one more than the set, or the two would tie at 5.
test('lines for operations build on those made before them in the same call', () => {
  const given = { newest: () => undefined, seen: () => ({}), device: here, now: 5, equal: isDeepStrictEqual }
  const lines = recordsFor(
    [
      { t: 'set', key: 'a', value: 1 },
      { t: 'del', key: 'a' },
    ],
    given,
  )
  expect(lines.map(({ at, t }) => [t, at.getTime()])).toEqual([
    ['set', 5],
    ['del', 6],
  ])
})

test('an open store follows the other computers, and its own writes are on the disk when they are confirmed', async () => {
  const errors: unknown[] = []
  const store = await openSyncedStore({ device: here, devicesDir, domain, onError: (error) => errors.push(error) })
  // The store's own writes call the listener too, so it waits for the other computer's value.
  const heard = new Promise<void>((resolve) => store.subscribe(() => store.get('b') === 2 && resolve()))
  // The calls aren't awaited one by one. They take turns in the order they were made, so the last
  // value, 9, must stand.
  const written = Array.from({ length: 10 }, (_, index) => store.apply([{ t: 'set', key: 'a', value: index }]))
  await Promise.all(written)
  expect(store.get('a')).toBe(9)
  expect(standing()).toEqual({ a: 9 })
  apply([{ t: 'set', key: 'b', value: 2 }], there)
  await heard
  // Cutting the other file within its only line must neither remove `b` from the open store nor
  // count as an error.
  truncateSync(fileOf(there), 10)
  await store.look()
  expect(Object.fromEntries(store.entries())).toEqual({ a: 9, b: 2 })
  expect(errors).toEqual([])
  store.close()
})

test('files that were locked when a store opened are read later, and the failure is reported once', async () => {
  apply([{ t: 'set', key: 'a', value: 1 }], there)
  const file = fileOf(there)
  renameSync(file, `${file}.held`)
  mkdirSync(file)
  const errors: unknown[] = []
  const onError = (error: unknown) => errors.push(error)
  const store = await openSyncedStore({ device: here, devicesDir, domain, watch: false, onError, tryAgainMs: 5 })
  // This second failed read of the same file must not be reported again.
  await store.look()
  expect([store.get('a'), errors.length]).toEqual([undefined, 1])
  // Watching is off, so only the timer set by the failed read, here after 5 ms, can find the file
  // once it is back.
  const told = new Promise<void>((resolve) => store.subscribe(resolve))
  rmdirSync(file)
  renameSync(`${file}.held`, file)
  await told
  expect(store.get('a')).toBe(1)
  store.close()
})

test('a store opens without waiting for a file that is still to be downloaded', async () => {
  apply([{ t: 'set', key: 'a', value: 1 }])
  apply([{ t: 'set', key: 'b', value: 2 }], there)
  toDownload.add(readFileSync(fileOf(there)).length)
  // The two files would otherwise have lines of the same form and could match in size, and then
  // this computer's own file would count as not downloaded too. The empty line is skipped when
  // reading.
  appendFileSync(fileOf(here), '\n')
  const online = Promise.withResolvers<void>()
  // Takes the turn that the store's downloads wait for and holds it until `online` resolves, so
  // the read of the other file stays queued while the store opens.
  const isOffline = inTurn(`download ${devicesDir}`, () => online.promise)
  const store = await openSyncedStore({ device: here, devicesDir, domain, watch: false })
  expect([store.get('a'), store.get('b')]).toEqual([1, undefined])
  const told = new Promise<void>((resolve) => store.subscribe(resolve))
  online.resolve()
  await Promise.all([isOffline, told])
  expect(store.get('b')).toBe(2)
  store.close()
  // The set is shared by all tests here, so a size left in it could affect a later one.
  toDownload.clear()
})

test('a store’s change replaces what arrived unnoticed, and a listener’s error does not affect the writer', async () => {
  const errors: unknown[] = []
  const store = await openSyncedStore({ device: here, devicesDir, domain, watch: false, onError: (error) => errors.push(error) })
  // Nothing announces this line, and its time is an hour ahead. The store must look at the files
  // before it writes, or its own line would be older and lose.
  apply([{ t: 'set', key: 'a', value: 'theirs' }], there, Date.now() + 3_600_000)
  store.subscribe(() => {
    throw new Error('a listener failed')
  })
  expect(await store.apply([{ t: 'set', key: 'a', value: 'ours' }])).toEqual(['a'])
  expect([store.get('a'), standing()]).toEqual(['ours', { a: 'ours' }])
  // The listener fails twice, first for the other computer's line found by that look and then for
  // the store's own line. Neither error reaches the caller of `apply`.
  expect(errors.map(String)).toEqual(['Error: a listener failed', 'Error: a listener failed'])
  store.close()
})
