/*
 * Checks single reads of a folder: what is listed, what is refused and why, and when a partial
 * reread is enough. The tests use real files in a temporary home and replace only the services
 * that the case is about, such as a disk that refuses or a Finder that reports aliases. That way
 * the Mac cases don't need a Mac. The expected entries are also in order, so these tests cover the
 * sorting too.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import type { Disk } from '../disk/disk.ts'
import { describeComputerFiles } from './described-files.ts'
import { createHome } from './folders.fixture.ts'
import { readComputerFolder } from './read-folder.ts'
import { reread } from './reread.ts'

const chatId = '_window'

test('a folder shows the person’s files and nothing of the app’s own data', async () => {
  const { at, services } = createHome()
  mkdirSync(at('app-data'))
  mkdirSync(at('.tesselwick'))
  mkdirSync(at('Music'))
  writeFileSync(at('notes.md'), 'words')
  writeFileSync(at('old'), '')
  // On Linux this file lists names to hide. `never` doesn't exist, and being listed must not
  // create an entry for it.
  writeFileSync(at('.hidden'), 'old\nnever\n')
  symlinkSync('nowhere', at('lost'))
  // Opening it would block forever.
  spawnSync('mkfifo', [at('pipe')])
  symlinkSync('app-data', at('other'))
  const { folder } = await readComputerFolder({ path: '~', chatId }, services)
  // The total is the disk's own count of 9 names. Only 7 are listed below, since `app-data` and
  // `.tesselwick` are left out after counting.
  expect(folder).toMatchObject({ kind: 'listing', path: at(), display: '~', total: 9, truncated: false })
  const entries = folder.kind === 'listing' ? folder.entries : []
  expect(entries.map(({ name }) => name)).toEqual(['.hidden', 'lost', 'Music', 'notes.md', 'old', 'other', 'pipe'])
  // A link that leads nowhere stays in the list, but without size or times.
  expect(entries[1]).toEqual({ kind: 'file', name: 'lost', path: at('lost') })
  expect(entries[3]).toMatchObject({
    kind: 'file',
    path: at('notes.md'),
    size: 5,
    mimeType: 'text/markdown',
    modifiedAt: expect.any(Number),
  })
  expect(entries[4]).toMatchObject({ hidden: true })

  // The name `other` isn't refused in itself, so the link is listed above. Reading it is refused
  // because of where it leads.
  for (const path of ['~/app-data', '~/other', '~/.tesselwick'])
    expect((await readComputerFolder({ path, chatId }, services)).folder).toMatchObject({ kind: 'refused', reason: 'app' })
  // A missing folder and a file are not refusals: the error is thrown on to the caller.
  await expect(readComputerFolder({ path: '~/gone', chatId }, services)).rejects.toMatchObject({ code: 'ENOENT' })
  await expect(readComputerFolder({ path: '~/notes.md', chatId }, services)).rejects.toMatchObject({ code: 'ENOTDIR' })
})

test('a closed folder says who closed it', async () => {
  const { at, services } = createHome()
  // Every look fails with the given code, except the one that searches for the closed folder
  // above. The folder itself needn't exist.
  const refusing = (code: string): Disk => ({
    ...services.disk,
    look: ((name: string) =>
      name === 'shutFolderAbove' ? Promise.resolve('/home') : Promise.reject(Object.assign(new Error(code), { code }))) as never,
  })
  const read = async (code: string, given = {}) =>
    (await readComputerFolder({ path: '~/Documents/Tour', chatId }, { ...services, disk: refusing(code), ...given })).folder
  expect(await read('EACCES')).toMatchObject({ kind: 'refused', reason: 'account', refusedBy: '/home' })
  // Whether a folder is a package is known from the entries of its parent, so only `Documents`
  // gives an answer.
  const finderEntries = async (folder: string) => (folder === at('Documents') ? [{ name: 'Tour', package: true }] : [])
  // Here the folder to blame is found from the path alone: `Documents` in the home is one that
  // macOS guards.
  expect(await read('EPERM', { platform: 'darwin', finderEntries, home: at() })).toMatchObject({
    reason: 'system',
    refusedBy: at('Documents'),
    package: true,
  })
})

test('on a Mac, entries are shown like in the Finder', async () => {
  const { at, services } = createHome()
  mkdirSync(at('Song.band'))
  mkdirSync(at('Projects'))
  writeFileSync(at('Projects/plan.txt'), '12345')
  writeFileSync(at('Projects alias'), 'book of an alias')
  writeFileSync(at('report.final.pdf'), '')
  const mac = {
    ...services,
    platform: 'darwin' as const,
    // Stands in for the system's alias lookup, with a single alias that leads to a folder.
    resolveAlias: async (path: string) => (path === at('Projects alias') ? at('Projects') : undefined),
    finderEntries: async () => [
      { name: 'Song.band', package: true, hidesExtension: true, kind: 'GarageBand Project' },
      { name: 'Projects alias', alias: true },
      { name: 'report.final.pdf', hidesExtension: true, hidden: true },
    ],
  }
  const { folder } = await readComputerFolder({ path: at(), chatId }, mac)
  // An alias to a folder is listed as a folder but keeps its own path. A package is the reverse: a
  // folder on the disk, listed as a file.
  expect(folder).toMatchObject({
    entries: [
      { kind: 'folder', name: 'Projects' },
      { kind: 'folder', name: 'Projects alias', path: at('Projects alias') },
      { kind: 'file', name: 'report.final.pdf', displayName: 'report.final', hidden: true },
      { kind: 'file', name: 'Song.band', package: true, displayName: 'Song', typeName: 'GarageBand Project' },
    ],
  })
  // Opening an alias works without the Finder's entries, and the listing then has the path of the
  // target.
  const through = await readComputerFolder({ path: at('Projects alias'), chatId }, { ...mac, finderEntries: undefined })
  expect(through.folder).toMatchObject({ path: at('Projects'), entries: [{ name: 'plan.txt', size: 5 }] })
})

test('many files on a disk that does not answer do not block others', async () => {
  const look = vi.fn<() => Promise<never>>(() => new Promise(() => {}))
  const { services } = createHome({ disk: { look: look as Disk['look'], end() {} } })
  const paths = Array.from({ length: 50 }, (_, number) => `/nas/${number}`)
  // The disk never answers, so this promise never settles and must not be awaited.
  void describeComputerFiles({ chatId, paths }, services).catch(() => {})
  // Lets the work that is already queued run, so that the looks have started before they are
  // counted.
  await new Promise(setImmediate)
  expect(look.mock.calls.length).toBeLessThan(12)
})

test('only changes are read again, unless the folder contains more than is known', async () => {
  const { at, services } = createHome()
  for (const name of ['a', 'b', 'c']) writeFileSync(at(name), '')
  // Returns a function, in the form that `reread` takes for its fallback; hence the double call in
  // `whole()()`.
  const whole = (maxEntries?: number) => () => readComputerFolder({ path: at(), chatId, maxEntries }, services)
  const first = await whole()()
  writeFileSync(at('a'), 'more')
  rmSync(at('b'))
  // Makes a fallback to the whole read visible as an error.
  const never = () => Promise.reject(new Error('read whole'))
  // `a` has grown, `b` is gone, and `x` is neither listed nor on the disk, so it changes nothing.
  // The total goes from 3 to 2.
  const next = await reread(first, ['a', 'b', 'x'], never, services)
  expect(next.folder).toMatchObject({ entries: [{ name: 'a', size: 4 }, { name: 'c' }], total: 2 })
  writeFileSync(at('x'), '')
  // Now `x` exists but isn't in the listing, so the partial read isn't enough.
  await expect(reread(next, ['x'], never, services)).rejects.toThrow('read whole')
  // The folder holds `a`, `c` and `x`, but at most 2 are listed. With such a cut list, even a
  // change to one name needs the whole read.
  await expect(reread(await whole(2)(), ['a'], never, services)).rejects.toThrow('read whole')
  // Two files whose names look the same.
  const [name, other] = ['caf\u00e9', 'cafe\u0301']
  // One name has é as a single character, the other as e with a combining accent. They are equal
  // once normalized to NFC, the form under which the Finder's entries are looked up.
  for (const one of [name, other]) writeFileSync(at(one), '')
  await expect(reread(await whole()(), [other], never, services)).rejects.toThrow('read whole')
})
