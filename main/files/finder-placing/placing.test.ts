/*
 * Runs the placing of files end to end against real temporary folders: a request is gathered from
 * disk, planned into steps and executed, and the tests then compare the sentences told to the
 * person with what lies on disk. Failures are provoked by swapping single operations for ones that
 * throw, or by mounting small or removable disks. Other tests call the parts directly: tree
 * copying, name probing and naming, and the finishing of leftovers from an ended process. Expected
 * names such as “a (copy)” follow the Linux style, and tests tagged as-root mount file systems.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import fs, {
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import path from 'node:path'
import { getAttributeSync, setAttributeSync } from '@napi-rs/xattr'
import { mounts } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { expect, onTestFinished, test } from 'vitest'
import { createTestActions, fillFolder, temporaryFolder, treeOf } from '../actions/file-actions.fixture.ts'
import { deleteReplaced, trashReplaced } from '../actions/trash/trash-thing.ts'
import { executePlacing, fileSystemOps, type PlaceOperations } from './execute.ts'
import { gatherPlaceRequest, type PlaceAsked } from './gather.ts'
import { createLeftovers, finishLeftovers, removeStaging, type Leftover } from './leftovers.ts'
import { fittingName } from '../../base/files/fitting-name.ts'
import { copyName, nameKey, probeNames, splitName } from './names.ts'
import { clashesOf, planPlacing } from './plan.ts'
import { copyTree } from './trees.ts'

/** Places files with the file system's own operations, except for the given ones. */
async function place(asked: PlaceAsked, own: (ops: PlaceOperations) => Partial<PlaceOperations> = () => ({})) {
  const { services } = createTestActions()
  const plan = planPlacing(await gatherPlaceRequest(asked))
  // A refusal comes from planning, before any operation has run, so it is returned bare, without
  // outcome fields or leftovers.
  if ('refusal' in plan) return plan
  const ops = fileSystemOps(services.leftovers, trashReplaced(services))
  // Overrides are laid over the real operations and also receive them, so a test can act just
  // before or after a step and still delegate to the real one.
  const outcome = await executePlacing(asked.op, plan.steps, { ...ops, ...own(ops) })
  // The leftovers are read after execution has ended, so an empty list means that no staging copy
  // or set-aside file is still on record.
  return { ...outcome, left: services.leftovers.all() }
}

test('a name that is taken after the check is not overwritten', async () => {
  for (const op of ['copy', 'move'] as const) {
    for (const [taker, take] of Object.entries({
      file: (at: string) => writeFileSync(at, 'mine'),
      'empty folder': (at: string) => mkdirSync(at),
      link: (at: string) => symlinkSync('nowhere', at),
    })) {
      for (const name of ['a.txt', 'album']) {
        const at = fillFolder(temporaryFolder(), 'from/a.txt', 'from/album/b.txt', 'to/')
        const target = at(`to/${name}`)
        // The name is taken inside the last operation, when planning has already found it free. A
        // source without a clash gets its own name as the single target, so there is no numbered
        // name to fall back on and the step has to fail.
        const outcome = await place({ op, folder: at('to'), paths: [at(`from/${name}`)] }, ({ place: rename }) => ({
          place(from, to) {
            if (!existsSync(target)) take(target)
            return rename(from, to)
          },
        }))
        const told = `“${name}” couldn’t be ${op === 'copy' ? 'copied' : 'moved'}: something with its name is already there.`
        expect(outcome, `${op} ${name} onto a new ${taker}`).toMatchObject({ failure: told, placed: [], left: [] })
        // lstat looks at the link itself. The link points to nothing, so a call that follows it
        // would throw.
        const there = lstatSync(target)
        // A text can be read back only if the taker is a file, so “mine” is filled in for the
        // folder and the link. The listing with one name also proves that no staging copy stayed
        // in the destination.
        expect([readdirSync(at('to')), there.isFile() ? readFileSync(target, 'utf8') : 'mine']).toEqual([[name], 'mine'])
        expect(existsSync(at(`from/${name}`))).toBe(true)
      }
    }
  }
})

test('the person is asked about names that are taken, and each answer is followed', async () => {
  // The fixture writes each file's own relative path as its text, so the contents later tell which
  // file ended up under which name. A trailing slash makes an empty folder.
  const at = fillFolder(
    temporaryFolder(),
    'from/a.txt',
    'from/b.txt',
    'from/c.txt',
    'more/a.txt',
    'to/a.txt',
    'to/b.txt',
    'to/c.txt',
    'to/sub/',
  )
  // The order matters: from/a.txt claims the name first, so more/a.txt clashes with that source
  // and not with the file in the folder. Such a clash is not replaceable, because replacing would
  // discard something that was only just placed.
  const paths = [at('from/a.txt'), at('from/b.txt'), at('from/c.txt'), at('more/a.txt')]
  const asked = { op: 'copy', folder: at('to'), paths } as const
  const clashes = clashesOf(await gatherPlaceRequest(asked))
  expect(clashes.map(({ path: from, replaceable, with: { by } }) => [from, replaceable, by])).toEqual([
    [paths[0], true, 'entry'],
    [paths[1], true, 'entry'],
    [paths[2], true, 'entry'],
    [paths[3], false, 'source'],
  ])
  // Without answers, planning stops at the first clash and gives up the whole request, so b.txt
  // and c.txt are not mentioned.
  expect(await place(asked)).toEqual({ refusal: 'Something named “a.txt” is already there.' })

  // Numbering for “keep-both” starts at 2. For more/a.txt the name a.txt is held by the earlier
  // source, and “a (2).txt” is the first free one.
  const answers = { [paths[0]]: 'replace', [paths[1]]: 'keep-both', [paths[2]]: 'skip', [paths[3]]: 'keep-both' } as const
  const outcome = await place({ ...asked, answers })
  expect(outcome).toMatchObject({ failure: null, skipped: [{ source: paths[2], why: 'answered' }], left: [] })
  const texts = readdirSync(at('to')).map((name) => [name, name === 'sub' ? '' : readFileSync(at(`to/${name}`), 'utf8')])
  expect(Object.fromEntries(texts)).toEqual({
    'a.txt': 'from/a.txt',
    'a (2).txt': 'more/a.txt',
    'b.txt': 'to/b.txt',
    'b (2).txt': 'from/b.txt',
    'c.txt': 'to/c.txt',
    sub: '',
  })
  const { trashed } = outcome as Extract<typeof outcome, { trashed: unknown }>
  // Only the answer “replace” sends something to the trash, and it is the old file of the
  // destination, recognizable by its text.
  expect(trashed.map(({ inTrash }) => readFileSync(inTrash!, 'utf8'))).toEqual(['to/a.txt'])

  // The file that the person agreed to replace has changed.
  const [{ with: seen }] = clashesOf(await gatherPlaceRequest({ ...asked, paths: [paths[1]] }))
  // The file is removed and created again because the plan compares identities, not contents.
  // Writing into the existing file would keep its identity, and the replacement would go ahead.
  rmSync(at('to/b.txt'))
  writeFileSync(at('to/b.txt'), 'newer')
  // The identity that the person saw travels along in “replacing”. If it differs from the present
  // holder's, the step becomes a skip with “changed”. Without it, as in the request above, the
  // answer applies to whatever has the name now.
  const late = { ...asked, paths: [paths[1]], answers: { [paths[1]]: 'replace' }, replacing: { [paths[1]]: seen.identity! } } as const
  expect(await place(late)).toMatchObject({ skipped: [{ why: 'changed' }], trashed: [] })
  expect(readFileSync(at('to/b.txt'), 'utf8')).toBe('newer')
})

test('all files arrive except those that cannot, which are named, unless the disk itself fails', async () => {
  const names = Array.from({ length: 12 }, (_, number) => `${number}.txt`)
  // Takes error codes by file number, and gives the number of files that arrived along with the
  // sentence about the rest. Files without a code are really copied.
  const arriving = async (codes: Record<string, string>) => {
    const at = fillFolder(temporaryFolder(), ...names.map((name) => `from/${name}`), 'to/')
    const { failure } = (await place({ op: 'copy', folder: at('to'), paths: names.map((name) => at(`from/${name}`)) }, (ops) => ({
      async copy(from, to) {
        const code = codes[path.basename(from, '.txt')]
        if (code) throw Object.assign(new Error(code), { code, path: from })
        return ops.copy(from, to)
      },
    }))) as { failure: string }
    return [readdirSync(at('to')).length, failure]
  }
  expect(await arriving({ 3: 'EACCES' })).toEqual([
    11,
    '“3.txt” couldn’t be copied: you don’t have permission to read it. 11 others are in their new place.',
  ])
  // Six files are unreadable and one hits a disk fault, so 12 - 7 = 5 arrive. Failures with the
  // same cause share a sentence: the first is named, three more follow by name, and the remaining
  // 2 are counted. EIO on one file does not stop the later ones.
  expect(await arriving({ 0: 'EACCES', 1: 'EIO', 2: 'EACCES', 3: 'EACCES', 4: 'EACCES', 5: 'EACCES', 6: 'EACCES' })).toEqual([
    5,
    '“0.txt” couldn’t be copied: you don’t have permission to read it. Nor could “2.txt”, “3.txt”, “4.txt”, or 2 others. ' +
      '“1.txt” couldn’t be copied: the disk has a fault. 5 others are in their new place.',
  ])
  // A full disk does end the work: 0.txt has arrived, 1.txt fails, and the ten files after it are
  // not in the folder either.
  expect(await arriving({ 1: 'ENOSPC' })).toEqual([1, '“1.txt” couldn’t be copied: the disk is full. One other is in its new place.'])
})

test('a replaced file comes back if the new one cannot get its name', async () => {
  const at = fillFolder(temporaryFolder(), 'from/a.txt', 'to/a.txt')
  const asked = { op: 'copy', folder: at('to'), paths: [at('from/a.txt')], answers: { [at('from/a.txt')]: 'replace' } } as const
  // Just the final renaming fails, so the copy has been made in staging and the old file has
  // already given up its name. It must get the name back, and the outcome must not list it as
  // trashed.
  const outcome = await place(asked, () => ({
    place: async () => Promise.reject(Object.assign(new Error('no'), { code: 'ENOSPC' })),
  }))
  expect(outcome).toMatchObject({ failure: '“a.txt” couldn’t be copied: the disk is full.', trashed: [], placed: [] })
  expect([readdirSync(at('to')), readFileSync(at('to/a.txt'), 'utf8')]).toEqual([['a.txt'], 'to/a.txt'])
})

test('a folder cannot go into itself, files in a selected folder move with it, and files that are already there stay', async () => {
  const at = fillFolder(temporaryFolder(), 'a/b/c.txt', 'd/')
  // The link's path lies outside “a”, but it leads into it. The refusal compares the identities of
  // the destination and the folders above it, so a detour through a link is noticed as well.
  symlinkSync(at('a/b'), at('link'))
  for (const folder of [at('a'), at('a/b'), at('link')])
    expect(await place({ op: 'move', folder, paths: [at('a')] })).toEqual({ refusal: '“a” can’t be moved into itself.' })
  expect(await place({ op: 'move', folder: at('d'), paths: [at('gone')] })).toEqual({ refusal: 'There’s nothing there anymore.' })
  // The file and the inner folder have “a” above them, so planning drops them and they travel
  // inside it. Were they steps of their own, they would look for paths that have already moved
  // away.
  const moved = await place({ op: 'move', folder: at('d'), paths: [at('a'), at('a/b/c.txt'), at('a/b')] })
  expect(moved).toMatchObject({ failure: null, placed: [{ path: at('d/a') }], skipped: [] })
  expect(await place({ op: 'move', folder: at('d'), paths: [at('d/a')] })).toMatchObject({ skipped: [{ why: 'already-there' }] })
  // Copying into the folder a thing is already in makes a duplicate with a copy name, where a move
  // to the same place is skipped.
  expect(await place({ op: 'copy', folder: at('d'), paths: [at('d/a')] })).toMatchObject({ placed: [{ path: at('d/a (copy)') }] })
  // These are two names of one file. Replacing one with the other would delete both.
  linkSync(at('d/a/b/c.txt'), at('c.txt'))
  // The entry in the folder has the same identity as the source, and an entry that is itself being
  // placed is guarded against replacement.
  expect(clashesOf(await gatherPlaceRequest({ op: 'move', folder: at('d/a/b'), paths: [at('c.txt')] }))).toMatchObject([
    { replaceable: false },
  ])
})

test('a copy keeps links, times, permissions, tags and odd names, and names the pipes that stay behind', async () => {
  const at = fillFolder(temporaryFolder(), 'a/b/c.txt', 'a/empty/', 'to/')
  symlinkSync('../nowhere é', at('a/link'))
  symlinkSync('b', at('a/folder'))
  // The byte 0xff is not valid UTF-8, so this name can't be written as a string without being
  // altered. Both the path here and the listing below therefore use buffers.
  writeFileSync(Buffer.concat([Buffer.from(at('a/')), Buffer.from([0xff, 0x41])]), 'odd')
  writeFileSync(at('a/b/old.txt'), '')
  const tagged = ['a/b', 'a/b/c.txt']
  // Tags are set before the file becomes read-only, since setting a user attribute needs write
  // permission.
  for (const name of tagged) setAttributeSync(at(name), 'user.xdg.tags', name)
  fs.chmodSync(at('a/b/c.txt'), 0o444)
  utimesSync(at('a/b/old.txt'), 0, new Date('1950-05-05'))
  // Times come last, because creating entries in a folder changes its modification time. The same
  // holds for the copier: a folder's time has to be set after its contents are in. 1e9 + 0.25
  // seconds reads back as 1e12 + 250 milliseconds.
  for (const name of ['a/b/c.txt', 'a/b', 'a']) utimesSync(at(name), 1e9, 1e9 + 0.25)
  await place({ op: 'copy', folder: at('to'), paths: [at('a')] })
  expect(readdirSync(at('to/a'), 'buffer').map((name) => name.toString('hex'))).toContain('ff41')
  expect([readlinkSync(at('to/a/link')), lstatSync(at('to/a/folder')).isSymbolicLink()]).toEqual(['../nowhere é', true])
  expect(['to/a', 'to/a/b', 'to/a/b/c.txt'].map((name) => lstatSync(at(name)).mtimeMs)).toEqual([1e12 + 250, 1e12 + 250, 1e12 + 250])
  expect(lstatSync(at('to/a/b/old.txt')).mtime).toEqual(new Date('1950-05-05'))
  expect(tagged.map((name) => String(getAttributeSync(at(`to/${name}`), 'user.xdg.tags')))).toEqual(tagged)
  expect(lstatSync(at('to/a/b/c.txt')).mode & 0o777).toBe(0o444)

  // Opening a pipe for reading normally waits for a writer, so a copier that treated it as a file
  // could hang here.
  spawnSync('mkfifo', [at('a/pipe')])
  spawnSync('mkfifo', [at('a/b/other')])
  const told = 'it is neither a file nor a folder.'
  mkdirSync(at('new'))
  const paths = [at('a'), at('a/pipe')]
  // Pipes inside a folder don't make the copy fail; they are told separately in “stayed”. The pipe
  // that was also selected by itself is dropped from the sources, as it goes with its folder.
  expect(await place({ op: 'copy', folder: at('new'), paths })).toMatchObject({
    failure: null,
    stayed: expect.stringContaining(`stayed behind: ${told} So did “`) as string,
    left: [],
  })
  // One entry fewer at the top level: a/pipe. The other pipe is missing one level deeper, in a/b.
  expect(readdirSync(at('new/a'), 'buffer')).toHaveLength(readdirSync(at('a'), 'buffer').length - 1)
  // As a source of its own, a pipe leaves nothing to place, so here it counts as a failure.
  expect(await place({ op: 'copy', folder: at('new'), paths: [at('a/pipe')] })).toMatchObject({
    failure: `“pipe” couldn’t be copied: ${told}`,
  })
})

test('a disk without permissions or times still accepts copies', () => {
  const at = fillFolder(temporaryFolder(), 'a/b.txt')
  const { chmodSync, utimesSync: setTimes } = fs
  onTestFinished(() => {
    Object.assign(fs, { chmodSync, utimesSync: setTimes })
    syncBuiltinESMExports()
  })
  const refuse = () => {
    throw Object.assign(new Error('EPERM'), { code: 'EPERM' })
  }
  Object.assign(fs, { chmodSync: refuse, utimesSync: refuse })
  // Named imports from node:fs don't follow changes to the default export until they are synced,
  // which is also why the cleanup syncs again after restoring. copyTree is called directly, on
  // this thread, because a worker would have its own unpatched fs.
  syncBuiltinESMExports()
  copyTree({ from: at('a'), to: at('copy') })
  expect(readFileSync(at('copy/b.txt'), 'utf8')).toBe('a/b.txt')
})

test('a large file is copied completely, and quitting does not wait for it', async () => {
  const at = fillFolder(temporaryFolder(), 'film')
  // Extending a file this way leaves a hole of 2 ** 28 + 5 bytes that takes up no space. The three
  // bytes appended afterwards would be lost if a copy stopped at the hole.
  truncateSync(at('film'), 2 ** 28 + 5)
  fs.appendFileSync(at('film'), 'end')
  fs.chmodSync(at('film'), 0o640)
  copyTree({ from: at('film'), to: at('copy') })
  expect(spawnSync('cmp', [at('film'), at('copy')]).status).toBe(0)
  // Blocks are counted in units of 512 bytes. Written out in full, the copy would need about 2 **
  // 19 of them, so staying below 2 ** 16 shows that the hole was kept.
  const { blocks, mode } = lstatSync(at('copy'))
  // Parts of a file that were never written take up no space in the copy either.
  expect([mode & 0o777, blocks < 2 ** 16]).toEqual([0o640, true])

  const whole = 2 ** 31
  truncateSync(at('film'), whole)
  // Runs in a process of its own, since it has to quit in the middle of a copy. It checks every 5
  // ms whether the target exists and exits as soon as it does, while the worker thread is still
  // busy.
  const script = `
    import { statSync } from 'node:fs'
    import { workOnTree } from ${JSON.stringify(path.join(import.meta.dirname, 'tree-work.ts'))}
    void workOnTree('copy', ${JSON.stringify({ from: at('film'), to: at('half') })})
    setInterval(() => statSync(${JSON.stringify(at('half'))}, { throwIfNoEntry: false }) && process.exit(), 5)`
  writeFileSync(at('quit.mjs'), script)
  await once(spawn(process.execPath, [at('quit.mjs')], { stdio: 'inherit' }), 'exit')
  // A full-sized file would mean that the exit had waited for the worker to finish.
  expect(lstatSync(at('half')).size).toBeLessThan(whole)
})

test('a copy whose disk was removed is remembered, and no other one', async () => {
  const at = fillFolder(temporaryFolder(), 'a.txt', 'to/', 'stick/')
  const copyTo = (folder: string) =>
    place({ op: 'copy', folder: at(folder), paths: [at('a.txt')] }, () => ({
      async copy(_, to) {
        writeFileSync(to, 'half')
        // With the folder gone, the staging copy can be neither found nor removed. Its record has
        // to outlive the failure, so that the copy can be cleared away when the disk returns.
        if (folder === 'stick') rmSync(at('stick'), { recursive: true })
        throw Object.assign(new Error('gone'), { code: 'EIO' })
      },
    }))
  expect(await copyTo('to')).toMatchObject({ failure: '“a.txt” couldn’t be copied: the disk has a fault.', left: [] })
  // The record no longer names a process, so a later cleanup doesn't take it for work in progress.
  expect(await copyTo('stick')).toMatchObject({
    failure: '“a.txt” couldn’t be copied: “stick” is no longer there.',
    left: [{ kind: 'staging', process: undefined }],
  })
})

test('a copy is also remembered if the folder in which its disk appeared is still there', { tags: 'as-root' }, async () => {
  const at = fillFolder(temporaryFolder(), 'a.txt', 'stick/')
  execFileSync('mount', ['-t', 'tmpfs', 'none', at('stick')])
  expect(mounts().map((mount) => mount.at)).toContain(at('stick'))
  // After unmounting, the empty mount folder remains at the same path. A missing staging copy in
  // an existing folder could pass for one that was removed, though it is still on the disk that
  // went away.
  const outcome = await place({ op: 'copy', folder: at('stick'), paths: [at('a.txt')] }, () => ({
    async copy(_, to) {
      writeFileSync(to, 'half')
      execFileSync('umount', [at('stick')])
      throw Object.assign(new Error('gone'), { code: 'EIO' })
    },
  }))
  expect(outcome).toMatchObject({ left: [{ kind: 'staging', process: undefined }] })
})

test('a folder is copied without unfinished copies that others put into it', async () => {
  const at = fillFolder(temporaryFolder(), 'a/b.txt', 'a/in/.tesselwick-placing-1/half', 'a/in/.tesselwick-undone-1-b', 'to/')
  expect(await place({ op: 'copy', folder: at('to'), paths: [at('a')] })).toMatchObject({ failure: null })
  expect(Object.keys(treeOf(at('to')))).toEqual(expect.arrayContaining(['a', 'a/b.txt', 'a/in']))
  // The folder itself arrives, but entries whose names have the app's prefixes for staging and
  // set-aside things are left out.
  expect(readdirSync(at('to/a/in'))).toEqual([])
})

test.runIf(existsSync('/dev/shm'))('a move to another disk copies the files, and undoing it restores both disks', async () => {
  const { actions, undo } = createTestActions()
  const at = fillFolder(temporaryFolder(), 'a/b.txt')
  const other = fillFolder(temporaryFolder('/dev/shm'), 'mine.txt')
  const [here, there] = [treeOf(at('')), treeOf(other(''))]
  // This goes through the actions and not through the helper above, because undoing needs the move
  // to be recorded.
  const moved = await actions.placeInto({ op: 'move', folder: other(''), paths: [at('a')] })
  // A source on another disk is planned as a copy even when a move was asked for, hence “copied”.
  expect([moved, readFileSync(other('a/b.txt'), 'utf8')]).toMatchObject([{ placed: [{ how: 'copied', path: other('a') }] }, 'a/b.txt'])
  expect(await undo()).toMatchObject({ kind: 'move', path: null })
  expect([treeOf(at('')), treeOf(other(''))]).toEqual([here, there])
})

test('a full disk keeps what it had, and nothing of what did not fit', { tags: 'as-root' }, async () => {
  const folder = temporaryFolder()
  const disk = path.join(folder, 'disk')
  mkdirSync(disk)
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=1m', 'none', disk])
  onTestFinished(() => void spawnSync('umount', [disk]))
  const at = fillFolder(folder, 'from/small.txt', 'from/big/a.txt', 'disk/mine.txt')
  // The bytes are really written. A hole of the same length would be copied as a hole and could
  // fit on the 1 MB disk.
  writeFileSync(at('from/big/film'), Buffer.alloc(3_000_000, 1))
  const before = treeOf(folder)
  const outcome = await place({ op: 'move', folder: disk, paths: [at('from/small.txt'), at('from/big')] })
  const failure = '“big” couldn’t be copied: the disk is full. One other is in its new place.'
  expect(outcome).toMatchObject({ failure, placed: [{ path: at('disk/small.txt') }], left: [], journal: { kind: 'move', moved: [] } })
  // Once the one file that arrived is removed, everything matches the state before, so both
  // sources are still in place, small.txt included, and no part of “big” is left on the disk.
  rmSync(at('disk/small.txt'))
  expect(treeOf(folder)).toEqual(before)
})

test('on a disk that ignores case, names that differ only in case are the same', async () => {
  const at = fillFolder(temporaryFolder(), 'from/Plan.md', 'from/plan.md', 'to/PLAN.md')
  // The disk's answer is faked, so this needs no disk that ignores case. The requests are planned
  // but not executed.
  const probe = async () => ({ caseSensitive: false, unicodeSensitive: false })
  const request = await gatherPlaceRequest({ op: 'copy', folder: at('to'), paths: [at('from/Plan.md'), at('from/plan.md')] }, { probe })
  expect(clashesOf(request).map(({ replaceable, with: { by } }) => [replaceable, by])).toEqual([
    [true, 'entry'],
    [false, 'source'],
  ])
  const answers = { [at('from/Plan.md')]: 'replace', [at('from/plan.md')]: 'replace' } as const
  // The second source clashes with the first, which can't be replaced. The sentence names the
  // holder, “Plan.md”, and not the source that wanted its name.
  expect(planPlacing({ ...request, answers })).toEqual({ refusal: '“Plan.md” can’t be replaced.' })
  expect(nameKey('É', { caseSensitive: false, unicodeSensitive: false })).toBe(
    nameKey('é', { caseSensitive: false, unicodeSensitive: false }),
  )

  // Both spellings find the same file, or two different ones. For names without letters, the system decides.
  const identityOn = (folds: boolean) => async (name: string) => ({
    dev: name.startsWith('/disk') ? 1 : 0,
    ino: folds ? name.toLowerCase() : name,
  })
  // The fake disk begins at “/disk” in exactly this spelling, so respelling that part always gives
  // another identity. The answer has to come from a name further inside: “Work” in the first case,
  // the listed “b” in the second.
  for (const folds of [true, false])
    for (const [folder, list] of [
      ['/disk/Work/1', []],
      ['/disk/1', ['2', 'b']],
      // Some letters have no other case, or don't convert back to the same one.
      ['/disk/Straße/1', []],
      ['/disk/Kayıtlar', []],
      ['/disk/სურათები', ['b']],
    ] as const)
      expect((await probeNames(folder, { identity: identityOn(folds), list: async () => [...list] })).caseSensitive).toBe(!folds)
  const none = { identity: identityOn(true), list: async () => ['2'] }
  // Neither “1” nor “2” has a second spelling to try, so the platform's usual behavior counts.
  const decided = (['linux', 'darwin', 'win32'] as const).map((platform) => probeNames('/disk/1', { ...none, platform }))
  expect((await Promise.all(decided)).map(({ caseSensitive }) => caseSensitive)).toEqual([true, false, false])
})

test('copies are named like the system names them, and no longer than a disk allows', () => {
  // Each name is a copy of a copy. The existing suffix is recognized and renumbered, so “a copy”
  // becomes “a copy 2” and not “a copy copy”.
  const table = (['darwin', 'win32', 'linux'] as const).map((platform) =>
    [1, 2].map((number) => copyName(copyName('a', 1, platform), number, platform)),
  )
  expect(table).toEqual([
    ['a copy', 'a copy 2'],
    ['a - Copy', 'a - Copy (2)'],
    ['a (copy)', 'a (copy 2)'],
  ])
  expect(['a.tar.gz', '.env', 'a.b c', 'v1.2', 'a'].map((name) => splitName(name, false).extension)).toEqual(['.tar.gz', '', '', '.2', ''])
  // “é” takes 2 bytes and “ copy.md” takes 8. With 123 letters the name has 246 + 8 = 254 bytes;
  // one more letter would make 256, above the usual limit of 255.
  expect(Buffer.byteLength(fittingName('é'.repeat(127), (short) => `${short} copy.md`))).toBe(254)
})

test('the next start finishes what an ended process left, and nothing else', async () => {
  const at = fillFolder(
    temporaryFolder(),
    '.tesselwick-placing-1/a',
    '.tesselwick-undone-1',
    '.tesselwick-undone-2',
    'mine',
    '.tesselwick-placing-2',
  )
  const { ino, dev } = lstatSync(at('.tesselwick-undone-1'))
  // In order: an unfinished copy, a set-aside file that is still the same one, one whose path now
  // holds another file, a path without the app's prefix, and a copy on a disk that is not there.
  let left: Leftover[] = [
    { kind: 'staging', identity: null, path: at('.tesselwick-placing-1') },
    { kind: 'undone', identity: { dev, ino: String(ino) }, path: at('.tesselwick-undone-1') },
    { kind: 'undone', identity: { dev, ino: '1' }, path: at('.tesselwick-undone-2') },
    { kind: 'staging', identity: null, path: at('mine') },
    { kind: 'staging', identity: null, path: at('stick/.tesselwick-placing-3') },
  ]
  const leftovers = createLeftovers({ read: () => left, change: (change) => void (left = change(left)) })
  // This process is still working on it.
  leftovers.add({ kind: 'staging', identity: null, path: at('.tesselwick-placing-2') })
  const trashed: string[] = []
  // The trash is a stub that notes paths and moves nothing, which is why .tesselwick-undone-1 is
  // still in the listing below.
  await finishLeftovers(leftovers, { trash: async ({ real }) => void trashed.push(real) })
  const kept = [at('stick/.tesselwick-placing-3'), at('.tesselwick-placing-2')]
  // Records that don't match their file, or whose name is not the app's own, are dropped and the
  // files stay untouched. Two records remain: the one whose folder is missing, and the one this
  // process added.
  expect([trashed, left.map(({ path: one }) => one)]).toEqual([[at('.tesselwick-undone-1')], kept])
  expect(readdirSync(at('')).toSorted()).toEqual(['.tesselwick-placing-2', '.tesselwick-undone-1', '.tesselwick-undone-2', 'mine'])
  // The disk that was removed during a copy is back.
  mkdirSync(kept[0], { recursive: true })
  await finishLeftovers(leftovers, { trash: async () => {} })
  expect([readdirSync(at('stick')), left.length]).toEqual([[], 1])
  // Removal deletes whole trees, so it checks the name itself and rejects a path that isn't a
  // staging copy, whatever a record claims.
  await expect(removeStaging(at('mine'))).rejects.toThrow('Not a staging copy: ')
})

test('what was set aside for another file comes back if the app ends before that has its place', async () => {
  let left: Leftover[] = []
  const leftovers = createLeftovers({ read: () => left, change: (change) => void (left = change(left)) })
  const restart = () => {
    // Records of a running process are left alone, so taking the process off them makes this one
    // look ended.
    left = left.map((one) => ({ ...one, process: undefined }))
    return finishLeftovers(leftovers, { trash: async () => {} })
  }
  const at = fillFolder(temporaryFolder(), 'a.txt')
  await deleteReplaced(leftovers)(at('a.txt'))
  await restart()
  expect([readdirSync(at('')), left]).toEqual([['a.txt'], []])

  await deleteReplaced(leftovers)(at('a.txt'))
  writeFileSync(at('a.txt'), 'new')
  await restart()
  // The name is taken by the new file this time, so the old one comes back under another name and
  // neither text is lost.
  expect(
    readdirSync(at(''))
      .map((name) => readFileSync(at(name), 'utf8'))
      .toSorted(),
  ).toEqual(['a.txt', 'new'])

  // Two files were left by the previous step. This sets one aside and deletes it for good, after
  // which a restart has nothing to bring back and one file remains.
  const { deleteNow } = await deleteReplaced(leftovers)(at('a.txt'))
  await deleteNow?.()
  await restart()
  expect([readdirSync(at('')).length, left]).toEqual([1, []])
})

test('a file that becomes shorter while it is copied does not block anything', () => {
  const folder = temporaryFolder()
  // The second thread truncates the file as soon as the copy appears. The main thread waits for
  // its “ready” message first, because copyTree then blocks, and a cutter that started too late
  // would miss the copy.
  const script = `
    import { closeSync, openSync, statSync, truncateSync } from 'node:fs'
    import { Worker } from 'node:worker_threads'
    import { copyTree } from ${JSON.stringify(new URL('trees.ts', import.meta.url).href)}
    closeSync(openSync('film', 'w'))
    truncateSync('film', 200_000_000)
    const cut = new Worker(\`
      import { existsSync, truncateSync } from 'node:fs'
      import { parentPort } from 'node:worker_threads'
      parentPort.postMessage('ready')
      while (!existsSync('copy')) {}
      truncateSync('film', 3)\`, { eval: true })
    await new Promise((ready) => cut.once('message', ready))
    copyTree({ from: 'film', to: 'copy' })
    console.log(statSync('film').size)`
  const options = { cwd: folder, encoding: 'utf8', timeout: 15_000 } as const
  const { signal, stderr, stdout } = spawnSync(process.execPath, ['--input-type=module', '-e', script], options)
  // A null signal means that the script ended by itself and was not killed at the 15-second
  // timeout. The size 3 proves that the file really was cut.
  expect([signal, stderr, stdout]).toEqual([null, '', '3\n'])
})
