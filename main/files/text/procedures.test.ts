/*
 * Calls the file procedures in-process with real files in temporary folders, and checks the
 * answers and error codes that a window would get. The tests share one disk, one list of leftovers
 * and one set of procedures. Those that look for moved files also set the workspace configuration,
 * which is global to the process, and unset it when they finish. The tests tagged as-root mount
 * file systems of their own, since unplugged and silent disks can't be imitated with plain
 * folders.
 */
import { call } from '@orpc/server'
import { execFileSync, spawnSync } from 'node:child_process'
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { afterAll, expect, onTestFinished, test } from 'vitest'
import { mountSilent } from '../../base/disks/mount-silent.fixture.ts'
import { moving } from '../../base/files/moves.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { fillFolder, temporaryFolder } from '../actions/file-actions.fixture.ts'
import { createDisk } from '../disk/disk.ts'
import { createLeftovers, type Leftover } from '../finder-placing/leftovers.ts'
import { addFile } from './add-file.ts'
import { createFileProcedures } from './procedures.ts'

const disk = createDisk()
afterAll(disk.end)
/**
 * Leftovers live in this variable instead of a file. Each change replaces the whole list, so a
 * test can compare it directly.
 */
let left: Leftover[] = []
const leftovers = createLeftovers({ read: () => left, change: (change) => void (left = change(left)) })
const viewRule = () => ({ refused: [], viewable: [], work: [] })
const files = createFileProcedures({ disk, leftovers, viewRule })
/**
 * The handlers read only their input, signal and errors, so an empty context is enough.
 */
const context = {} as ProcedureContext

// Skipped where there are no user ids, and for root, whose id is 0: permission bits don't stop
// root, so the missing folder could simply be created.
test.skipIf(!process.getuid?.())('a text whose disk is no longer there is not said to come back by trying again', async () => {
  const disks = temporaryFolder()
  chmodSync(disks, 0o555)
  // With a base version the save is an edit, which creates no folders. Without one it restores a
  // file and would create STICK, which the mode 0o555 prevents. Both ways have to end in the same
  // advice.
  for (const baseVersion of ['some', undefined]) {
    const written = call(files.write, { path: path.join(disks, 'STICK/notes.md'), content: 'x', baseVersion }, { context })
    await expect(written).rejects.toMatchObject({ code: 'FOLDER_GONE', message: /connect/ })
  }
})

test('a window gets a code that says why a file was not saved', async () => {
  const at = fillFolder(temporaryFolder(), 'old.txt', 'new.txt')
  // A lone byte 0xE9 isn't valid UTF-8, so the file counts as one in an older encoding.
  writeFileSync(at('old.txt'), Buffer.from([0xe9]))
  const write = (name: string, baseVersion?: string) => call(files.write, { path: at(name), content: 'x', baseVersion }, { context })
  const message = 'Tesselwick can’t save files in this text format'
  await expect(write('old.txt')).rejects.toMatchObject({ code: 'UNSAVEABLE_ENCODING', message })
  // The folder exists and only the file is gone, so this isn't FOLDER_GONE. The system's error
  // passes through `into`, which keeps its message under CANNOT_WRITE.
  await expect(write('gone.txt', 'some')).rejects.toMatchObject({ code: 'CANNOT_WRITE', message: /ENOENT/ })
  const { version } = await call(files.read, { path: at('new.txt') }, { context })
  expect(await write('new.txt', version)).toMatchObject({ ok: true })
  await expect(call(files.read, { path: at('gone.txt') }, { context })).rejects.toMatchObject({
    code: 'NOT_FOUND',
    message: '“gone.txt” couldn’t be read: it is no longer there.',
  })
  // Looking below new.txt fails with ENOTDIR, because new.txt is a file. That counts as missing
  // just like ENOENT, so the last two paths are expected.
  const paths = ['new.txt', 'gone.txt', 'new.txt/below'].map(at)
  expect(await call(files.missing, { paths }, { context })).toEqual({ missing: paths.slice(1) })
  const closing = new AbortController()
  const facts = await call(files.live.info, { path: at('new.txt') }, { context, signal: closing.signal })
  // The first facts come without any change to the file. After the abort the iterator has to end
  // rather than wait for a change.
  expect(await facts.next()).toMatchObject({ value: { modifiedAt: statSync(at('new.txt')).mtimeMs } })
  closing.abort()
  expect(await facts.next()).toMatchObject({ done: true })
  // One byte in old.txt and the saved “x” in new.txt make 2. The refused saves have added nothing.
  expect(await call(files.folderSize, { path: at('') }, { context })).toEqual({ bytes: 2, complete: true })
  // A write below new.txt fails since that is a file. The block that confirmedBlock reports then
  // has to reach the window as the error's data.
  const blocked = { folder: at(''), programs: ['app.exe'] }
  const guarded = createFileProcedures({ disk, leftovers, viewRule, confirmedBlock: async () => blocked })
  const refused = call(guarded.write, { path: at('new.txt/x.txt'), content: 'x' }, { context })
  await expect(refused).rejects.toMatchObject({ code: 'WINDOWS_PROTECTION', data: blocked })
})

test('a file is added to a document’s folder with a free name, and one from there is used as it is', async () => {
  const at = fillFolder(temporaryFolder(), 'notes/pic.png', 'notes/figures/map.png', 'other/pic.png', 'other/deep/')
  const add = (added: { from: string } | { name: string; content: string }) =>
    call(files.addFile, { folder: at('notes'), ...added }, { context }).then((added) => path.relative(at(''), added.path))
  const content = Buffer.from('pasted').toString('base64')
  // Files that are already in the folder, or deeper in it, are answered with their own paths and
  // not copied.
  for (const there of ['notes/pic.png', 'notes/figures/map.png']) expect(await add({ from: at(there) })).toBe(there)
  // The two calls run one after the other, so the copied picture has its free name before the
  // pasted one looks for another. Both want “pic.png”, which is taken from the start.
  const [copied, pasted] = [await add({ from: at('other/pic.png') }), await add({ name: 'pic.png', content })]
  expect([copied, pasted].map((name) => readFileSync(at(name), 'utf8'))).toEqual(['other/pic.png', 'pasted'])
  expect(readFileSync(at('notes/pic.png'), 'utf8')).toBe('notes/pic.png')
  // A name that leads out of the folder, a folder in place of a file, and a file that doesn't
  // exist.
  for (const bad of [{ name: '../x', content }, { from: at('other/deep') }, { from: at('gone') }])
    await expect(add(bad)).rejects.toMatchObject({ code: 'CANNOT_WRITE' })
  // The four entries are pic.png, figures and the two additions: the refused ones left neither
  // files nor leftovers.
  expect([readdirSync(at('notes')).length, left]).toEqual([4, []])
})

test('for an alias, its target is added', async () => {
  const at = fillFolder(temporaryFolder(), 'notes/', 'other/pic.png')
  writeFileSync(at('pic alias'), 'book of the Finder')
  // The file's bytes are no real alias: resolveAlias decides where it leads, and the fixed
  // platform lets this run on other systems. The procedures accept neither of these, so addFile is
  // called itself.
  const services = { disk, leftovers, viewRule, platform: 'darwin', resolveAlias: async () => at('other/pic.png') } as const
  // The new file is named after the target, not after the alias.
  expect(await addFile({ folder: at('notes'), from: at('pic alias') }, services)).toEqual({ path: at('notes/pic.png') })
  expect(readFileSync(at('notes/pic.png'), 'utf8')).toBe('other/pic.png')
})

test('a file that was opened through a link is found where it went', async () => {
  const at = fillFolder(temporaryFolder())
  setWorkspaceConfig({ rootDir: at('Work'), userDataDir: at('own') } as WorkspaceConfig)
  onTestFinished(() => setWorkspaceConfig(undefined))
  for (const name of ['plans', 'ideas']) mkdirSync(at(name))
  symlinkSync(at('plans'), at('link'))
  writeFileSync(at('plans/a.txt'), 'one')
  const places = { from: at('plans/a.txt'), to: at('ideas/b.txt') }
  // The rename runs inside `moving`, so that the move is noted under the file's real path.
  await moving({ ...places, kind: 'moved', by: 'person' }, async () => renameSync(places.from, places.to))
  const moved = (name: string) => call(files.moved, { path: at(name) }, { context })
  // link/a.txt no longer exists, so only its folder can be resolved: link becomes plans, and the
  // noted move of plans/a.txt fits. The answer still gives the path that was asked for as `from`.
  expect([await moved('link/a.txt'), await moved('never.txt')]).toEqual([{ from: at('link/a.txt'), to: places.to }, null])
})

test('an open text is found where it went, and not where an older file of its name went', async () => {
  const at = fillFolder(temporaryFolder())
  setWorkspaceConfig({ rootDir: at('Work'), userDataDir: at('own') } as WorkspaceConfig)
  onTestFinished(() => setWorkspaceConfig(undefined))
  const move = (from: string, to: string) =>
    moving({ from: at(from), to: at(to), kind: 'moved', by: 'person' }, async () => renameSync(at(from), at(to)))
  // Writes a text and reads it as an editor would. The function it returns asks where that text is
  // now, each time with the same start and version, however often the file has changed since.
  const open = async (text: string) => {
    writeFileSync(at('menu.md'), text)
    const { version } = await call(files.read, { path: at('menu.md') }, { context })
    // Moves are noted to the millisecond.
    await pause(2)
    const since = Date.now()
    return async () => (await call(files.moved, { path: at('menu.md'), open: { since, version } }, { context }))?.to ?? null
  }
  await open('old')
  await move('menu.md', 'menu-old.md')
  const whereIsNew = await open('new')
  rmSync(at('menu.md'))
  // Without `open`, the earlier move of the name counts. With it, that move is older than `since`,
  // and the text “new” was deleted and not moved, so nothing is found.
  expect([await call(files.moved, { path: at('menu.md') }, { context }), await whereIsNew()]).toMatchObject([
    { to: at('menu-old.md') },
    null,
  ])
  // Without a version there is no text to look for, so only moves after `since` could give an
  // answer.
  expect(await call(files.moved, { path: at('menu.md'), open: { since: Date.now() } }, { context })).toBe(null)
  const whereIsNewest = await open('newest')
  await move('menu.md', 'menu-new.md')
  expect(await whereIsNewest()).toBe(at('menu-new.md'))
  appendFileSync(at('menu-new.md'), ' words')
  // Words added at the new place don't make it another text.
  expect(await whereIsNewest()).toBe(at('menu-new.md'))
  rmSync(at('menu-new.md'))
  // The noted move still leads here, but the place now holds an unrelated text, which isKnownText
  // has to turn down.
  writeFileSync(at('menu-new.md'), 'another')
  expect(await whereIsNewest()).toBe(null)
})

test('an open text is found on its stick at another place, and never on another stick', { tags: 'as-root' }, async () => {
  const at = fillFolder(temporaryFolder())
  setWorkspaceConfig({ rootDir: at('Work'), userDataDir: at('own') } as WorkspaceConfig)
  // Makes an empty exFAT file system of 8 MB in a file and returns its bytes, which can later be
  // written to the device.
  const image = (name: string) => {
    execFileSync('truncate', ['-s', '8M', at(name)])
    execFileSync('mkfs.exfat', [at(name)])
    return readFileSync(at(name))
  }
  // The comma makes the image first, since losetup can only attach a file that exists. It prints
  // the name of the loop device, which serves as the one slot for all sticks: writing other bytes
  // to it changes the stick.
  const device = (image('slot'), execFileSync('losetup', ['--find', '--show', at('slot')], { encoding: 'utf8' }).trim())
  const mount = (name: string) => {
    mkdirSync(at(name))
    execFileSync('mount', ['-t', 'exfat-fuse', device, at(name)])
  }
  // Returns the device's bytes once they are unmounted, so that the same stick can be plugged in
  // again later. The mount point goes too, so the path is really gone.
  const unplug = (name: string) => {
    // Somebody may still be looking at the stick.
    execFileSync('sh', ['-c', 'until umount "$0"; do sleep 0.1; done', at(name)], { stdio: 'ignore', timeout: 30_000 })
    rmdirSync(at(name))
    return readFileSync(device)
  }
  // The test can fail at any step, so each possible mount is tried and failures are ignored. The
  // device comes last, since mounts still use it.
  onTestFinished(() => {
    for (const name of ['Choir', 'Choir1', 'Backup']) spawnSync('umount', ['--lazy', at(name)])
    spawnSync('losetup', ['--detach', device])
    setWorkspaceConfig(undefined)
  })
  const fill = (name: string, text: string) => {
    mkdirSync(at(`${name}/Letters`))
    writeFileSync(at(`${name}/Letters/ann.md`), text)
  }
  mount('Backup')
  fill('Backup', 'Dear')
  // This stick has a file at the same path inside it, but with “Dear” and not “Dear Ann”.
  const backup = unplug('Backup')
  writeFileSync(device, image('other'))
  // Its tab is open before the stick is there.
  const file = at('Choir/Letters/ann.md')
  const closing = new AbortController()
  const facts = await call(files.live.info, { path: file }, { context, signal: closing.signal })
  expect(await facts.next()).toMatchObject({ value: null })
  mount('Choir')
  fill('Choir', 'Dear Ann')
  const since = Date.now()
  const { version } = await call(files.read, { path: file }, { context })
  // Facts for an existing file are only handed out after its place has been remembered. Without
  // waiting for them, the stick could be unplugged before anything is known about it.
  await facts.next()
  closing.abort()
  const whereNow = async () => (await call(files.moved, { path: file, open: { since, version } }, { context }))?.to ?? null
  const choir = unplug('Choir')
  writeFileSync(device, backup)
  mount('Backup')
  expect(await whereNow()).toBe(null)
  unplug('Backup')
  writeFileSync(device, choir)
  mount('Choir1')
  // What moved is the whole stick, so the answer is its new root and not the file. The caller adds
  // Letters/ann.md itself.
  expect(await whereNow()).toBe(at('Choir1'))
})

test('files on a disk that never answers keep nobody from other files', { tags: 'as-root' }, async () => {
  const at = fillFolder(temporaryFolder(), 'near.txt')
  mountSilent(at('Server'))
  const closing = new AbortController()
  // These watches may never get an answer, so the test doesn't await them and ends them here.
  onTestFinished(() => closing.abort())
  // The app has 16 threads for files.
  for (let tab = 0; tab < 16; tab++)
    void (await call(files.live.info, { path: at(`Server/${tab}/far.txt`) }, { context, signal: closing.signal })).next()
  // If each watch held a thread, this read would wait for a free one until the time is up.
  expect(await withinTimeout(readFile(at('near.txt'), 'utf8'), 15_000)).toBe('near.txt')
})
