/*
 * Checks where a workspace may live or move to, from rules on bare paths up to real folders and a
 * lock file. The first tests pass made-up facts or lookups, so the rules of macOS, Linux and
 * Windows can be checked on one system. The later ones work in a home that is built anew before
 * each test. Because it lies in the system's temporary folder, the tests of moves and picks pass
 * an empty `temporaryDirs` to keep that warning out.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { populateWorkspace, writeWorkspaceIdentity } from '../identity.ts'
import { registerWorkspaceFolder, workspacePlaceConcern } from '../opening/register-folder.ts'
import { folderConcern, hasFolderForItself, installDirOf, type FolderFacts } from './folder-concern.ts'
import { checkFolderPick, checkMoveTarget, checkNewFolderTarget } from './move-checks.ts'
import { withMoveLock } from './move-lock.ts'
import { ignoresCase, pathKey } from './path-key.ts'

const onMac: FolderFacts = {
  home: '/Users/ann',
  platform: 'darwin',
  userDataDir: '/Users/ann/Library/Application Support/Tesselwick',
  installDir: '/Applications/Tesselwick.app',
  otherWorkspaces: ['/Users/ann/Work'],
  temporaryDirs: ['/private/tmp'],
  signInDirs: ['/Users/ann/.ssh'],
}
/**
 * Has no other workspace, so `/home` gets as far as the warning `around-home`. On macOS, `/Users`
 * is refused first because `/Users/ann/Work` lies in it.
 */
const onLinux: FolderFacts = {
  ...onMac,
  home: '/home/ann',
  platform: 'linux',
  userDataDir: '/home/ann/.config/Tesselwick',
  installDir: '/opt/tesselwick',
  otherWorkspaces: [],
}
const onWindows: FolderFacts = {
  ...onMac,
  home: 'C:\\Users\\Ann',
  platform: 'win32',
  userDataDir: 'C:\\Users\\Ann\\AppData\\Roaming\\Tesselwick',
  installDir: 'C:\\Program Files\\Tesselwick',
  otherWorkspaces: ['D:\\Work'],
  temporaryDirs: ['C:\\Users\\Ann\\AppData\\Local\\Temp'],
  signInDirs: [],
}
// The first rule that matches decides, so the reasons also pin the order of the rules: `D:\` is a
// drive, but it is refused earlier for holding `D:\Work`. Case counts only on Linux, where
// `/home/Ann` is just another folder. Personal folders match exactly, so a folder inside one gets
// no warning.
test.each<[FolderFacts, string, string | undefined]>([
  [onMac, '/users/ANN', 'home'],
  [onMac, '/Users', 'other-workspace'],
  [onLinux, '/home', 'around-home'],
  [onLinux, '/', 'around-home'],
  [onMac, '/Users/ann/Library/Application Support/Tesselwick/x', 'own-data'],
  [onMac, '/Users/ann/.tesselwick/work', 'own-data'],
  [onMac, '/Users/ann/work/inside', 'other-workspace'],
  [onMac, '/Users/ann/Documents', 'personal'],
  [onMac, '/Users/ann/Documents/Tesselwick', undefined],
  [onMac, '/private/tmp/x', 'temporary'],
  [onMac, '/Users/ann/.ssh/x', 'sign-ins'],
  [onMac, '/Library/Fonts', 'system'],
  [onMac, '/Volumes/Disk', 'drive'],
  [onMac, '/Volumes/Disk/Folder', undefined],
  [onMac, '/Users/ann/Library', 'apps-data'],
  [onMac, '/Users/ann/Library/CloudStorage', 'apps-data'],
  [onMac, '/Users/ann/Library/CloudStorage/Dropbox', undefined],
  [onLinux, '/home/Ann', undefined],
  [onLinux, '/home/ann/.hidden', 'apps-data'],
  [onLinux, '/run/media/ann/stick', 'drive'],
  [onLinux, '/run/media/ann/stick/x', undefined],
  [onWindows, 'c:\\users\\ann\\', 'home'],
  [onWindows, 'D:\\', 'other-workspace'],
  [onWindows, 'E:\\', 'drive'],
  [onWindows, 'C:\\Windows\\x', 'system'],
  [onWindows, 'E:\\Projects', undefined],
  [{ ...onWindows, knownFolders: ['E:\\Dokumente'] }, 'e:\\dokumente', 'personal'],
  [{ ...onLinux, knownFolders: ['/home/ann/Schreibtisch'] }, '/home/ann/Schreibtisch', 'personal'],
  [{ ...onLinux, knownFolders: ['/home/ann/Schreibtisch'] }, '/home/ann/Schreibtisch/Tesselwick', undefined],
])('on %o, a workspace in %s: %s', (facts, folder, reason) => {
  expect(folderConcern(folder, facts)?.reason).toBe(reason)
})

test('the app is in the outermost bundle around its program', () => {
  // Split at the slashes, `A.app` is the first name that ends in `.app`, so the path is cut after
  // it and the inner bundle is passed over.
  expect(installDirOf('/Applications/A.app/Contents/B.app/Contents/MacOS/b', 'darwin')).toBe('/Applications/A.app')
  expect(installDirOf('/usr/lib/app/app', 'linux')).toBe('/usr/lib/app')
})

test('a disk that ignores case is detected by a name with letters', () => {
  const folds = (name: string) => ({ dev: 1, ino: name.toLowerCase().length })
  // Knows just `/disk` and `/`, so a spelling such as `/DISK` is missing, as on a disk that tells
  // case apart.
  const keeps = (name: string) => {
    if (name !== '/disk' && name !== '/') throw new Error('missing')
    return { dev: 2, ino: 1 }
  }
  // `2024` has no letters to change, so the answer has to come from `/disk`. In the first two
  // calls `systemFoldsCase` says the opposite, which shows that the disk was asked. `/1/2` has no
  // letters at all, so there the system's habit decides.
  expect(ignoresCase('/disk/2024', { lookUp: folds, systemFoldsCase: false, known: new Map() })).toBe(true)
  expect(ignoresCase('/disk/2024', { lookUp: keeps, systemFoldsCase: true, known: new Map() })).toBe(false)
  expect(ignoresCase('/1/2', { lookUp: keeps, systemFoldsCase: true, known: new Map() })).toBe(true)
})

let root = ''
let home = ''
let userDataDir = ''
beforeEach(() => {
  root = realpathSync(mkdtempSync(path.join(tmpdir(), 'checks-')))
  home = path.join(root, 'home')
  userDataDir = path.join(home, '.config/Tesselwick')
  mkdirSync(userDataDir, { recursive: true })
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

test('the key of a path follows links, and keeps parts that do not exist yet', () => {
  symlinkSync(home, path.join(root, 'link'))
  expect(pathKey(path.join(root, 'link/New/Folder'))).toBe(path.join(home, 'New/Folder'))
})

const folder = (name: string) => {
  mkdirSync(path.join(home, name), { recursive: true })
  return path.join(home, name)
}
const workspaceIn = (name: string) => {
  populateWorkspace({ color: 'red', dir: folder(name), name })
  return path.join(home, name)
}

test('a workspace has its folder for itself unless that is the person’s own, such as their documents', () => {
  // The last folder is refused as `own-data`, and `Work` gets the warning `temporary`, but neither
  // reason means that the person keeps other files there. The empty name is the home itself, and
  // `..` is the folder around it.
  const names = ['', '..', 'Documents', 'Documents/Tesselwick', 'Work', '.config/Tesselwick/workspaces/a']
  const own = names.filter((name) => hasFolderForItself(path.join(home, name), { home, userDataDir }))
  expect(own).toEqual(['Documents/Tesselwick', 'Work', '.config/Tesselwick/workspaces/a'])
})

test('where a workspace can move to', () => {
  const from = workspaceIn('Mine')
  const id = registerWorkspaceFolder({ dir: from, userDataDir })!
  const facts = { home, temporaryDirs: [], userDataDir, workspace: { id, path: from } }
  const verdictOn = (target: string, workspace: { id: string; path?: string; pinned?: boolean } = facts.workspace) => {
    const verdict = checkMoveTarget({ ...facts, target, workspace })
    return verdict.kind === 'refused' ? verdict.reason : verdict.kind
  }
  const other = workspaceIn('Other')
  registerWorkspaceFolder({ dir: other, userDataDir })
  const newer = workspaceIn('Newer')
  writeWorkspaceIdentity(newer, { formatVersion: 3 })
  // A plain file stands where a workspace has its data folder, so none can be set up there.
  writeFileSync(path.join(folder('Taken'), '.tesselwick'), '')
  writeFileSync(path.join(home, 'file'), '')
  expect({
    free: verdictOn(folder('Free')),
    current: verdictOn(from),
    inside: verdictOn(folder('Mine/x')),
    home: verdictOn(home),
    other: verdictOn(other),
    inOther: verdictOn(folder('Other/x')),
    newer: verdictOn(newer),
    taken: verdictOn(path.join(home, 'Taken')),
    missing: verdictOn(path.join(home, 'no')),
    file: verdictOn(path.join(home, 'file')),
    relative: verdictOn('Free'),
    pinned: verdictOn(folder('Free'), { ...facts.workspace, pinned: true }),
    firstLaunch: verdictOn(folder('Free'), { id: 'default' }),
  }).toEqual({
    free: 'movable',
    current: 'current',
    inside: 'inside',
    home: 'home',
    other: 'workspace',
    inOther: 'other-workspace',
    newer: 'newer',
    taken: 'taken',
    missing: 'missing',
    file: 'missing',
    relative: 'not-absolute',
    pinned: 'pinned',
    firstLaunch: 'movable',
  })
  // Has to come after the table, which expects this workspace to be movable. The changed identity
  // stops a move as `unfinished`, but the place where the workspace already is isn't refused.
  writeWorkspaceIdentity(from, { settingsVersion: 1 })
  expect(checkNewFolderTarget({ ...facts, target: path.join(home, 'New') })).toMatchObject({ reason: 'unfinished' })
  expect(workspacePlaceConcern({ dir: from, id, userDataDir })?.kind).not.toBe('refused')
})

test.runIf(process.platform === 'linux')('a folder in which nothing can be looked up is refused without an error', () => {
  // Looks like a folder that this account may not open. The path has the maximum length, so nothing can be created in it.
  let deep = home
  // Ends between 4085 and 4091 characters: from 4000, the last name gets 90 and the slash makes
  // 4091. Linux takes paths of up to 4095, so the folder can be made, but `/.tesselwick` adds 12
  // and is too long. Names stop at 200 because one may have at most 255 bytes.
  while (deep.length < 4085) deep = path.join(deep, 'x'.repeat(Math.min(200, 4090 - deep.length)))
  mkdirSync(deep, { recursive: true })
  const facts = { home, temporaryDirs: [], userDataDir, workspace: { id: 'default' } }
  expect(checkMoveTarget({ ...facts, target: deep }).kind).toBe('refused')
  expect(checkFolderPick({ ...facts, name: 'Tesselwick', picked: deep }).folder.verdict.kind).toBe('refused')
})

test('where the app’s folder goes inside a chosen folder', () => {
  const pick = (picked: string) => {
    const workspace = { id: 'default' }
    const { folder: first, itself } = checkFolderPick({ home, name: 'Tesselwick', picked, temporaryDirs: [], userDataDir, workspace })
    return [path.relative(home, first.path), first.contents, itself?.path === picked]
  }
  expect(pick(folder('Empty'))).toEqual(['Empty/Tesselwick', 'new', false])
  writeFileSync(path.join(folder('Full'), 'a'), '')
  expect(pick(folder('Full'))).toEqual(['Full/Tesselwick', 'new', true])
  // The chosen folder already has the app's name apart from case, so no second one is put inside
  // it. A workspace is likewise taken as it is.
  expect(pick(folder('Full/tesselwick'))).toEqual(['Full/tesselwick', 'empty', false])
  expect(pick(workspaceIn('Mine'))).toEqual(['Mine', 'empty', false])
  expect(pick(home)).toEqual(['Tesselwick', 'new', false])
})

test('a move waits for another one, but not forever, and not for an interrupted one', () => {
  const machineDir = folder('machine')
  const lock = path.join(machineDir, 'move.lock')
  const held = () => withMoveLock(machineDir, () => readFileSync(lock, 'utf8').split('\n')[0], 0)
  // No process has this number, so the lock counts as left by an interrupted move and is taken
  // over: the file then holds this process's number.
  writeFileSync(lock, '999999999')
  expect(held()).toBe(String(process.pid))
  // The inner call must not wait, since the outer one can't release the lock before the inner one
  // returns.
  expect(withMoveLock(machineDir, () => withMoveLock(machineDir, () => 'inner'))).toBe('inner')
  const other = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60000)'])
  try {
    writeFileSync(lock, String(other.pid))
    // The other process is alive, so its number stays in the file. The action still runs once the
    // waiting time of 0 is over, without having taken the lock.
    expect(held()).toBe(String(other.pid))
  } finally {
    other.kill()
  }
})
