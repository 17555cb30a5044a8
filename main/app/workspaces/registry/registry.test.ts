/*
 * Checks the registry and its listing against real folders, lock files and child processes. Each
 * test gets a fresh user-data folder, and the helpers below change or read the registry in it.
 * Most tests prepare the files on disk, make a change through the exported functions, and then
 * compare what is read back with what is expected. Together they cover concurrent writers, damaged
 * or partly unreadable files, leftover locks, copied folders and a full disk.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  cpSync,
  existsSync,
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
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { populateWorkspace, readWorkspaceIdentity } from '../identity.ts'
import { workspaceMachineDirOf } from '../machine-folder.ts'
import { createWorkspace } from './creating.ts'
import { listWorkspaces, registerStray, unregisterWorkspace, whyNotDeletable } from './listing.ts'
import { idForPath, readRegistry, registryPath, updateRegistry, withRegistryLock } from './registry.ts'

let userDataDir = ''
// The temp folder can itself be reached through a link, as on macOS. With the real path, expected
// paths are spelled the same whether or not links get resolved.
beforeEach(() => {
  userDataDir = realpathSync(mkdtempSync(path.join(tmpdir(), 'registry-')))
})
afterEach(() => rmSync(userDataDir, { recursive: true, force: true }))

/**
 * Appends a bare entry under the registry lock without creating the folder, so made-up paths such
 * as "/a" will do.
 */
const add = (id: string, folder: string) =>
  updateRegistry({ userDataDir, change: (registry) => ({ ...registry, workspaces: [...registry.workspaces, { id, path: folder }] }) })
const ids = (folder = userDataDir) => readRegistry(folder).workspaces.map(({ id }) => id)

test('eight processes add a workspace at the same moment, and all eight are kept', { timeout: 30_000 }, async () => {
  // Each child loads its modules first, prints "ready" and waits for input. Slow start-up would
  // otherwise spread the writes out, and they would hardly compete for the lock.
  const script = `
    import { createWorkspace } from ${JSON.stringify(path.join(import.meta.dirname, 'creating.ts'))}
    process.stdin.once('data', () => {
      createWorkspace({ color: 'red', developerMode: false, name: 'Same name', userDataDir: ${JSON.stringify(userDataDir)} })
      process.exit(0)
    })
    console.log('ready')`
  const children = Array.from({ length: 8 }, () =>
    spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['pipe', 'pipe', 'inherit'] }),
  )
  await Promise.all(children.map((child) => once(child.stdout, 'data')))
  // Listens for the exits before any child is told to go, because an exit that came before its
  // listener would leave the test waiting.
  const ended = Promise.all(children.map((child) => once(child, 'exit')))
  for (const child of children) child.stdin.write('go\n')
  expect((await ended).map(([code]) => code)).toEqual(Array(8).fill(0))

  const { workspaces } = readRegistry(userDataDir)
  // One process gets the plain id and the others count on from 2, which works only if each picks
  // its id from a registry that already holds the earlier ones.
  expect(ids().sort()).toEqual(['default', 'same-name', ...[2, 3, 4, 5, 6, 7, 8].map((count) => `same-name-${count}`)])
  const made = workspaces.slice(1).map((entry) => readWorkspaceIdentity(entry.path).id)
  expect(new Set(made).size).toBe(8)
  expect(workspaces.slice(1).map(({ workspaceId }) => workspaceId)).toEqual(made)
})

test('a local id comes from the folder name', () => {
  const registry = { workspaces: [{ id: 'my-project-2024', path: '/a' }] }
  // "my project (2024)" becomes "my-project-2024-", loses its last dash, and gets "-2" because the
  // plain id is taken.
  expect(idForPath(registry, '/x/My Project (2024)')).toBe('my-project-2024-2')
  // No character is a Latin letter or digit, so only a dash remains. Trimming it leaves nothing,
  // and the fallback name is used.
  expect(idForPath(registry, '/x/日本')).toBe('workspace')
  // With the dash and the "b" the name has 33 characters. The cut at 32 ends on the dash, which is
  // trimmed only after the cut, so 31 remain.
  expect(idForPath(registry, `/x/${'a'.repeat(31)} b`)).toBe('a'.repeat(31))
})

test('a copied user-data folder opens its own workspaces, and a folder is listed once however it is spelled', () => {
  const { path: made } = createWorkspace({ color: 'red', developerMode: true, name: 'Mine', userDataDir })
  symlinkSync(made, path.join(userDataDir, 'link'))
  add('again', path.join(userDataDir, 'link'))
  // The link and the folder share one path key, and only the first entry with a key is kept, so
  // "again" is dropped.
  expect(ids()).toEqual(['default', 'mine'])
  const copy = `${userDataDir}-copy`
  cpSync(userDataDir, copy, { recursive: true, verbatimSymlinks: true })
  // The path is stored relative to the user-data folder and resolved against the folder it is read
  // from, here the copy.
  expect(readRegistry(copy).workspaces[1].path).toBe(path.join(copy, 'workspaces/mine'))
  rmSync(copy, { recursive: true })
  expect(JSON.parse(readFileSync(path.join(workspaceMachineDirOf(userDataDir, 'mine'), 'preferences.json'), 'utf8'))).toEqual({
    developerMode: true,
  })
})

test('a damaged registry is read from its former state, and is kept', () => {
  const text = '{"workspaces": ['
  // Two changes are needed: the first finds no file to keep, and the second keeps the state with
  // only "a" as the former one.
  for (const id of ['a', 'b']) add(id, `/${id}`)
  writeFileSync(registryPath(userDataDir), text)
  expect(ids()).toEqual(['default', 'a'])
  // The damaged file is set aside under its own name and the former state is left alone. That is
  // why removing the registry below brings back "a" without "new".
  add('new', '/new')
  expect(ids()).toEqual(['default', 'a', 'new'])
  const copies = readdirSync(userDataDir).filter((name) => name.includes('.unreadable-'))
  expect(copies.map((name) => readFileSync(path.join(userDataDir, name), 'utf8'))).toEqual([text])
  rmSync(registryPath(userDataDir))
  expect(ids()).toEqual(['default', 'a'])
})

test('an entry of the registry that this version can’t read is kept, and costs no other', () => {
  // The first id contains a slash and the second is a number, so neither passes the entry schema.
  const strange = [{ id: '../b', path: '/b' }, { id: 7 }]
  writeFileSync(registryPath(userDataDir), JSON.stringify({ active: 'a', workspaces: [{ id: 'a', path: '/a' }, ...strange] }))
  add('new', '/new')
  expect(ids()).toEqual(['default', 'a', 'new'])
  // The three empty objects stand for "default", "a" and "new". The unreadable entries follow them
  // unchanged.
  expect(JSON.parse(readFileSync(registryPath(userDataDir), 'utf8'))).toMatchObject({ workspaces: [{}, {}, {}, ...strange] })
})

test('a change does not wait for an ended process, and does not release the lock of another', () => {
  const lock = `${registryPath(userDataDir)}.lock`
  // The lock names a process id that should not be running.
  writeFileSync(lock, '999999999')
  const startedAt = performance.now()
  add('a', '/a')
  // Waiting for the lock to time out would take 5000 ms, so staying below 2000 shows that the lock
  // was taken over.
  expect(performance.now() - startedAt).toBeLessThan(2000)
  expect(existsSync(lock)).toBe(false)
  withRegistryLock(userDataDir, () => {
    expect(readFileSync(lock, 'utf8').split('\n')[0]).toBe(String(process.pid))
    // Imitates another process taking the lock during the run. The release afterwards has to
    // notice that the content is no longer its own.
    rmSync(lock)
    writeFileSync(lock, '2')
  })
  expect(readFileSync(lock, 'utf8')).toBe('2')
})

test('an unlisted workspace in the app’s folder can be added again, but no other folder can', () => {
  const stray = path.join(userDataDir, 'workspaces/found')
  const elsewhere = path.join(userDataDir, 'elsewhere')
  for (const dir of [stray, elsewhere]) populateWorkspace({ color: 'red', dir, name: 'Found' })
  // A folder without a workspace identity must not be listed.
  mkdirSync(path.join(userDataDir, 'workspaces/empty'))
  const listed = () => listWorkspaces({ userDataDir }).map(({ id, isRegistered }) => [id, isRegistered])
  expect(listed()).toEqual([
    ['default', true],
    ['found', false],
  ])
  expect(registerStray({ dir: elsewhere, userDataDir })).toBe(false)
  expect(registerStray({ dir: stray, userDataDir })).toBe(true)
  expect(listed()[1]).toEqual(['found', true])

  // Makes the workspace the active one, so that unregistering it has to set the active id back to
  // the default.
  updateRegistry({ userDataDir, change: (registry) => ({ ...registry, active: 'found' }) })
  unregisterWorkspace({ dir: stray, userDataDir })
  expect(readRegistry(userDataDir)).toMatchObject({ active: 'default', workspaces: [{ id: 'default' }] })
  expect(existsSync(stray)).toBe(true)
})

test('why a workspace cannot be deleted', () => {
  const [listing] = listWorkspaces({ userDataDir })
  // Nothing prevents deleting this one, so each case below adds a single obstacle. The first case
  // uses the default workspace with two obstacles, to show which reason comes first.
  const other = { ...listing, isDefault: false, path: '/other' }
  expect([
    whyNotDeletable({ ...listing, openElsewhereBy: 7 }, userDataDir),
    whyNotDeletable({ ...other, path: path.dirname(userDataDir) }, userDataDir),
    whyNotDeletable({ ...other, isResolved: true }, userDataDir),
    whyNotDeletable({ ...other, openElsewhereBy: 7 }, userDataDir),
    whyNotDeletable(other, userDataDir),
  ]).toEqual([
    'The default workspace cannot be deleted',
    'This folder holds the app’s own data',
    'Switch to another workspace before deleting this one',
    'Open in another process (pid 7)',
    null,
  ])
})

test('a workspace for which the disk has no room is not left behind half made', { tags: 'as-root' }, () => {
  const disk = mkdtempSync(path.join(tmpdir(), 'disk-'))
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=1m', 'none', disk])
  // Registered right after mounting, so that the disk is detached even if an expectation below
  // fails.
  onTestFinished(() => void execFileSync('umount', ['-l', disk]))
  createWorkspace({ color: 'red', developerMode: true, name: 'First', userDataDir: disk })
  const film = path.join(disk, 'film')
  // The write fails, but what fitted stays in the file and takes up the free space.
  expect(() => writeFileSync(film, Buffer.alloc(2_000_000, 1))).toThrow('ENOSPC')
  const full = statSync(film).size
  const left: string[][] = []
  // Frees 4096 bytes more each round until the creation succeeds, so that the failures happen at
  // different steps of it.
  for (let room = 0; !ids(disk).includes('second'); room += 4096) {
    truncateSync(film, full - room)
    try {
      createWorkspace({ color: 'red', developerMode: true, name: 'Second', userDataDir: disk })
    } catch {
      // Holds the ids and then the folder names. An attempt that cleaned up gives "default,first"
      // from the registry and "first" from the disk.
      left.push([...ids(disk), ...readdirSync(path.join(disk, 'workspaces'))])
    }
  }
  // Guards against a pass without enough failed attempts: at least three are required.
  expect(left.length).toBeGreaterThan(2)
  expect(new Set(left.map(String))).toEqual(new Set(['default,first,first']))
})
