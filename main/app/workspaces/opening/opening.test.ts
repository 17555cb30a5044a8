/*
 * Runs the launch decision against real folders under a temporary root, where each call of
 * `launch` stands for one start of the app. What one start passes to the next lies on disk: the
 * registry in the user-data folder, the identity inside the workspace, and the owner record in its
 * machine folder. The tests prepare a workspace with `openedOnce`, then move, copy or damage
 * files, and launch again to see which folder opens and under which id. A small key file in the
 * machine folder shows whether private data followed the right workspace. Warnings are collected
 * in `problems`, and two tests use child processes for mounts and process exit.
 */
import { spawnSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { populateWorkspace, readWorkspaceIdentity, writeWorkspaceIdentity } from '../identity.ts'
import { readOwner, workspaceMachineDirOf, writeOwner } from '../machine-folder.ts'
import { defaultWorkspacePath, readRegistry, updateRegistry } from '../registry/registry.ts'
import { createWorkspace } from '../registry/creating.ts'
import { possibleOriginal } from './choice.ts'
import { resolveLaunchWorkspace, type LaunchVerdict } from './launch-verdict.ts'
import { hasPendingMove, requestMove } from './move.ts'
import { clearOldPlace } from './old-place.ts'
import { registerWorkspaceFolder } from './register-folder.ts'
import { choosePlacement } from '../placing/choose-placement.ts'
import type { WorkspaceUpgrades } from './upgrades.ts'

/**
 * Both paths are set again before each test, and the helpers below read them when called. A helper
 * must therefore not be called at module level, where they are still empty.
 */
let root = ''
let userDataDir = ''
/**
 * Collects the arguments of warnings. The array is emptied by its length and not replaced, because
 * `log` keeps pushing to this same one.
 */
const problems: unknown[] = []
/**
 * Read once at load, before `beforeEach` points HOME into the temporary root, so that `afterEach`
 * has the earlier value to put back.
 */
const { HOME } = process.env
const log = { ...silentLogger, warn: (...data: unknown[]) => void problems.push(...data) }
beforeEach(() => {
  // The temporary folder can be reached through a symbolic link, as on macOS. Resolving it first
  // keeps the paths built here equal to paths that were resolved elsewhere, which the exact
  // comparisons below depend on.
  root = realpathSync(mkdtempSync(path.join(tmpdir(), 'opening-')))
  userDataDir = path.join(root, 'data')
  process.env.HOME = path.join(root, 'home')
  problems.length = 0
})
afterEach(() => {
  process.env.HOME = HOME
  rmSync(root, { recursive: true, force: true })
})

/**
 * Uses the packaged behaviour, so nothing depends on a development build. Without `pin` the
 * registry's active workspace is decided on. Without `upgrades` a requested move stays pending,
 * which the move tests use.
 */
const launch = (pin?: string, upgrades?: Partial<WorkspaceUpgrades>) =>
  resolveLaunchWorkspace({ log, packaged: true, pin, userDataDir, upgrades })

/** Creates a workspace in the person's own folder that was opened once and has a key in its machine folder. */
function openedOnce(name: string, active = true) {
  // The launch has to come before the key is written: `mkdirSync` isn't recursive here, so the
  // machine folder must already exist. The key's content is the workspace's name, so a test with
  // two workspaces can tell whose key it finds. The workspace returned is the one from that
  // launch, with its paths as they were then.
  const folder = path.join(root, name)
  populateWorkspace({ color: 'red', dir: folder, name })
  const id = registerWorkspaceFolder({ dir: folder, userDataDir })!
  updateRegistry({ userDataDir, change: (registry) => ({ ...registry, active: id }) })
  const { workspace } = placed(launch())
  mkdirSync(path.join(workspace.machineDir, 'keys'))
  writeFileSync(path.join(workspace.machineDir, 'keys/a.enc'), name)
  if (!active) updateRegistry({ userDataDir, change: (registry) => ({ ...registry, active: 'default' }) })
  return workspace
}
/**
 * Narrows the verdict to the placed kind for the type checker, and puts the whole verdict into the
 * error, so that a failed test shows why nothing opened.
 */
function placed(verdict: LaunchVerdict) {
  if (verdict.kind !== 'placed') throw new Error(`The workspace was not opened: ${JSON.stringify(verdict)}`)
  return verdict
}
/**
 * Gives undefined for a missing key instead of throwing, so "has no key" can be compared like a
 * value.
 */
const keyOf = (machineDir: string) => {
  const file = path.join(machineDir, 'keys/a.enc')
  return existsSync(file) ? readFileSync(file, 'utf8') : undefined
}
/**
 * Changes the active id and keeps the other registry fields. It doesn't check that the id is
 * registered.
 */
const setActive = (active: string) => updateRegistry({ userDataDir, change: (registry) => ({ ...registry, active }) })

test('a first launch has a machine folder but no workspace, and creates none', () => {
  const machineDir = workspaceMachineDirOf(userDataDir, 'default')
  // `toEqual` also rules out a defined `lost` field. A first launch must not look like one whose
  // workspace disappeared.
  expect(launch()).toEqual({ kind: 'unplaced', id: 'default', machineDir })
  expect(existsSync(machineDir)).toBe(true)
  expect(existsSync(defaultWorkspacePath(userDataDir))).toBe(false)
  // Data of an earlier workspace with the same name is neither passed on nor lost.
  writeOwner(machineDir, 'OLD')
  expect(launch()).toMatchObject({ kind: 'unplaced' })
  expect(readOwner(machineDir)).toBeUndefined()
  // The stale folder is renamed with its owner's id as a suffix, so `default` becomes
  // `default.OLD`, and a fresh folder without an owner takes its place.
  expect(readOwner(`${machineDir}.OLD`)).toBe('OLD')
})

test('a pinned folder is created, registered and opened, and the next launch opens the previous one', () => {
  const before = openedOnce('mine')
  const folder = path.join(root, 'Clean Room')
  // The local id is derived from the folder's name, here `Clean Room` to `clean-room`, while the
  // identity keeps the name as written.
  expect(placed(launch(folder)).workspace).toMatchObject({ id: 'clean-room', path: folder, pinned: true, isDefault: false })
  expect(readWorkspaceIdentity(folder)).toMatchObject({ name: 'Clean Room', formatVersion: 2 })
  // A pin counts for its own launch. If it changed the active id, the unpinned launch at the end
  // would open the clean room instead of `mine`.
  expect(readRegistry(userDataDir).active).toBe(before.id)
  expect(placed(launch('clean-room')).workspace.path).toBe(folder)
  expect(placed(launch()).workspace.id).toBe(before.id)
})

test('a pinned local id that nobody has opens the default workspace and says so', () => {
  // The verdict is `unplaced` because the default workspace has no folder yet in this fresh
  // user-data folder, so falling back to it creates nothing either.
  expect(launch('nobody').kind).toBe('unplaced')
  expect(problems).toEqual([
    'TESSELWICK_WORKSPACE names "nobody", which is not a registered workspace with a folder; opening the default workspace',
  ])
})

test('a pinned folder that cannot be created is lost, and no other workspace opens in its place', () => {
  // A folder can't be created below a regular file, whatever the rights of the user who runs the
  // test. That makes the failure reliable.
  writeFileSync(path.join(root, 'file'), '')
  const folder = path.join(root, 'file/below')
  expect(launch(folder)).toMatchObject({ kind: 'pinned-lost', lost: { path: folder } })
  // The failed pin must leave no entry behind, or later launches would know a workspace that never
  // existed.
  expect(readRegistry(userDataDir).workspaces.map(({ id }) => id)).toEqual(['default'])
})

test('a workspace that was moved by hand keeps its local id and its keys', () => {
  const { id, path: folder, machineDir } = openedOnce('mine')
  const to = path.join(root, 'elsewhere')
  renameSync(folder, to)
  const rewritten: unknown[] = []
  // The comma expression records the call's argument and then returns an empty list as the result.
  // The same pattern is used in later tests.
  const rewriteStoredPaths: WorkspaceUpgrades['rewriteStoredPaths'] = (given) => (rewritten.push(given), [])
  // `isMoved` tells the registration that this folder is the known workspace at a new place.
  // Without it, the same identity at another path is treated as a copy, as the copy test shows.
  expect(registerWorkspaceFolder({ dir: to, isMoved: true, userDataDir, rewriteStoredPaths })).toBe(id)
  // One call with one move is expected. The machine folder stays where it was, and just the paths
  // stored in it change from the old root to the new one.
  expect(rewritten).toEqual([{ machineDir, moves: [{ from: folder, to }], rootDir: to }])
  expect(placed(launch()).workspace).toMatchObject({ id, path: to, machineDir })
  expect(keyOf(machineDir)).toBe('mine')
})

test('stored paths of a lost workspace are updated to the folder that the person chooses', () => {
  const { id, path: folder, machineDir } = openedOnce('mine')
  const to = path.join(root, 'elsewhere')
  renameSync(folder, to)
  // The launch finds nothing at the registered path but still reports the workspace's own id.
  // `choosePlacement` gets this run, and can so tie the chosen folder to that id and answer `here`
  // instead of asking for a restart.
  const run = launch()
  if (run.kind !== 'unplaced') throw new Error('It was found')
  const rewritten: unknown[] = []
  const rewriteStoredPaths: WorkspaceUpgrades['rewriteStoredPaths'] = (given) => (rewritten.push(given), [])
  expect([run.id, choosePlacement({ folder: to, isMoved: true, rewriteStoredPaths, run, userDataDir })]).toEqual([id, { kind: 'here' }])
  expect(rewritten).toEqual([{ machineDir, moves: [{ from: folder, to }], rootDir: to }])
})

test('a copied workspace gets its own id and machine folder, and none of the keys', () => {
  const source = openedOnce('mine')
  const copy = path.join(root, 'copy')
  cpSync(source.path, copy, { recursive: true })
  // Registered without `isMoved`, and while the source still exists, so the copy must become a
  // workspace of its own although its identity file was copied too.
  setActive(registerWorkspaceFolder({ dir: copy, userDataDir })!)
  const opened = placed(launch()).workspace
  expect(opened.machineDir).not.toBe(source.machineDir)
  expect(keyOf(opened.machineDir)).toBeUndefined()
  const [own, others] = [readWorkspaceIdentity(copy), readWorkspaceIdentity(source.path)]
  expect(own.id).not.toBe(others.id)
  expect(own).toMatchObject({ name: 'mine', color: 'red' })
  // The registry has to hold the copy's new identity. If it kept the copied one, source and copy
  // could not be told apart later.
  expect(readRegistry(userDataDir).workspaces.find(({ id }) => id === opened.id)?.workspaceId).toBe(own.id)
  setActive(source.id)
  // Opening the source again shows that separating the copy took nothing from it.
  expect(keyOf(placed(launch()).workspace.machineDir)).toBe('mine')
})

test.each([
  ['that the person opens', false],
  ['that a start is pinned to', true],
])('a backup %s while the original’s disk is away gets none of its keys, and the original is known again', (_, isPinned) => {
  // The backup carries the same identity as the original, and the original's path is empty. This
  // is the case where a backup could most easily be taken for the original and be given its keys.
  const { id, machineDir, path: folder } = openedOnce('mine')
  const { id: workspaceId } = readWorkspaceIdentity(folder)
  const backup = path.join(root, 'backup')
  cpSync(folder, backup, { recursive: true })
  renameSync(folder, `${folder}.away`)
  expect(possibleOriginal(readRegistry(userDataDir), backup)?.id).toBe(id)
  // The pinned case skips registration on purpose, because a launch with a folder as its pin
  // registers that folder itself.
  if (!isPinned) setActive(registerWorkspaceFolder({ dir: backup, userDataDir })!)
  // The second launch sees what the first one recorded. It must again open the backup without keys
  // and under an id other than the original's.
  for (const _launch of [1, 2]) {
    const opened = placed(launch(isPinned ? backup : undefined)).workspace
    expect([opened.path, keyOf(opened.machineDir), opened.id === id]).toEqual([backup, undefined, false])
  }
  // The disk may get another mount point.
  for (const [place, isMoved] of [
    [folder, false],
    [`${folder}1`, true],
  ] as const) {
    // The first pass brings the original back from `mine.away` to `mine`, its registered path, so
    // `isMoved` is false. The second moves it on from `mine` to `mine1`, as if the disk were
    // mounted under another name.
    renameSync(isMoved ? folder : `${folder}.away`, place)
    expect(registerWorkspaceFolder({ dir: place, isMoved, userDataDir })).toBe(id)
    setActive(id)
    expect(placed(launch()).workspace).toMatchObject({ path: place, machineDir })
    // The identity must still be the first one: it is the backup that had to change, not the
    // original.
    expect([keyOf(machineDir), readWorkspaceIdentity(place).id]).toEqual(['mine', workspaceId])
  }
})

test('workspaces on two disks of the same name keep their keys when the disks swap their places', () => {
  // `one` starts at `USB` and `other` at `USB1`. After the two renames, `USB` holds the files of
  // `other`, and those of `one` wait at `USB.away`.
  const [one, other] = [openedOnce('USB'), openedOnce('USB1')]
  setActive(one.id)
  renameSync(one.path, `${one.path}.away`)
  renameSync(other.path, one.path)
  // The folder at this path is not empty, but it holds another workspace's identity. Opening it
  // would join the id and keys of `one` with the files of `other`, so it is refused.
  expect(launch()).toMatchObject({ kind: 'refused', refusal: { path: one.path, reason: 'emptied' } })
  expect(possibleOriginal(readRegistry(userDataDir), one.path)?.id).toBe(other.id)
  expect(registerWorkspaceFolder({ dir: one.path, isMoved: true, userDataDir })).toBe(other.id)
  // The second half of the swap is not registered. The launch of `one` in the loop still has to
  // open it at `USB1`, with its own machine folder and the key `USB`.
  renameSync(`${one.path}.away`, other.path)
  for (const [{ id, machineDir }, place, key] of [
    [other, one.path, 'USB1'],
    [one, other.path, 'USB'],
  ] as const) {
    setActive(id)
    expect(placed(launch()).workspace).toMatchObject({ id, machineDir, path: place })
    expect(keyOf(machineDir)).toBe(key)
  }
})

test('a copy in the place of another workspace gets none of the keys of either', () => {
  // After the copy, the path registered for `other` holds the identity of `one`. The path points
  // to one set of keys and the identity to another, and neither is enough to hand them over.
  const [one, other] = [openedOnce('one'), openedOnce('other')]
  rmSync(other.path, { recursive: true })
  cpSync(one.path, other.path, { recursive: true })
  renameSync(one.path, `${one.path}.away`)
  setActive(registerWorkspaceFolder({ dir: other.path, userDataDir })!)
  const { machineDir } = placed(launch()).workspace
  expect(keyOf(machineDir)).toBeUndefined()
  renameSync(`${one.path}.away`, one.path)
  setActive(one.id)
  // With its folder back in place, `one` still has its key, so the copy's launch did not take over
  // or set aside that machine folder.
  expect(keyOf(placed(launch()).workspace.machineDir)).toBe('one')
})

test('a person who took a backup for the moved original can correct that', () => {
  const { id, path: folder } = openedOnce('mine')
  const backup = path.join(root, 'backup')
  cpSync(folder, backup, { recursive: true })
  renameSync(folder, `${folder}.away`)
  // The wrong answer is accepted at first: the backup gets the original's local id, since its
  // identity matches.
  expect(registerWorkspaceFolder({ dir: backup, isMoved: true, userDataDir })).toBe(id)
  renameSync(`${folder}.away`, folder)
  expect(possibleOriginal(readRegistry(userDataDir), folder)?.id).toBe(id)
  // The order matters here. The original first takes its id back, and after that the backup,
  // registered as an ordinary folder, has to get a different one.
  expect(registerWorkspaceFolder({ dir: folder, isMoved: true, userDataDir })).toBe(id)
  expect(registerWorkspaceFolder({ dir: backup, userDataDir })).not.toBe(id)
})

test('a workspace that existed before this computer knew it belongs to somebody else, and one created here to this computer', () => {
  const trusts = (pin: string) => placed(launch(pin)).workspace.isTrusted
  const received = path.join(root, 'received')
  populateWorkspace({ color: 'red', dir: received, name: 'Received' })
  const own = path.join(root, 'own')
  // Asked twice because the first launch registers the folder. Being known to the registry from
  // then on must not turn a received workspace into a trusted one.
  expect([trusts(received), trusts(received)]).toEqual([false, false])
  // The folder doesn't exist yet, so this launch creates it. That is what makes the workspace
  // count as this computer's own.
  launch(own)
  expect(trusts(own)).toBe(true)
  // If the person moves the folder, it is still the same workspace.
  renameSync(own, `${own}-moved`)
  registerWorkspaceFolder({ dir: `${own}-moved`, isMoved: true, userDataDir })
  expect(trusts(`${own}-moved`)).toBe(true)

  // Built by hand in the shape of a first launch's run, which is what `choosePlacement` works from
  // when no workspace is open.
  const run = { kind: 'unplaced' as const, id: 'default', machineDir: workspaceMachineDirOf(userDataDir, 'default') }
  const picked = path.join(root, 'picked')
  mkdirSync(path.join(picked, '.tesselwick/chats/a'), { recursive: true })
  // The workspace has no identity yet, and the next launch has to convert its chats.
  expect(choosePlacement({ folder: picked, run, userDataDir })).toEqual({ kind: 'restart', id: 'default' })
  // The folder had chats before it was chosen, so it isn't trusted, even though it now opens as
  // the default workspace of this computer.
  expect(placed(launch()).workspace).toMatchObject({ path: picked, isTrusted: false })
})

test('a missing folder is reported, not replaced, and its keys are kept', () => {
  const { id, path: folder, machineDir } = openedOnce('mine')
  renameSync(folder, `${folder}.away`)
  // The id and machine folder of the missing workspace are kept in the verdict, so that a folder
  // chosen later can be joined to them. The rename stayed on the same disk, hence `isDiskThere`.
  expect(launch()).toEqual({ kind: 'unplaced', id, machineDir, lost: { path: folder, reason: 'missing', isDiskThere: true } })
  // A pin to the same path does create a folder there. It is removed below before the original is
  // renamed back, because a rename can't replace a folder that has content.
  expect(launch(folder).kind).toBe('placed')
  rmSync(folder, { recursive: true })
  renameSync(`${folder}.away`, folder)
  expect(placed(launch()).workspace.id).toBe(id)
  expect(keyOf(machineDir)).toBe('mine')
})

test.runIf(process.platform === 'linux')('a workspace on a read-only disk is not opened, and the reason is shown', () => {
  const { path: folder } = openedOnce('Letters')
  // The check runs in a child process, as the read-only mounts exist just inside the sandbox that
  // `bwrap` starts. A missing problem is printed as the text `undefined`, which is why the
  // expected value is a string.
  const look = `import { problemWith } from '${import.meta.dirname}/launch-verdict.ts'; console.log(problemWith('${folder}')?.reason)`
  const reasonWith = (...binds: string[]) =>
    spawnSync('bwrap', ['--dev-bind', '/', '/', ...binds, process.execPath, '--input-type=module', '-e', look], {
      encoding: 'utf8',
    }).stdout.trim()
  const records = path.join(folder, '.tesselwick')
  // The first call, without extra mounts, shows that the sandbox itself causes no problem. The
  // third locks just the records folder: a writable workspace folder isn't enough if its records
  // can't be written.
  expect([reasonWith(), reasonWith('--ro-bind', folder, folder), reasonWith('--ro-bind', records, records)]).toEqual([
    'undefined',
    'locked',
    'locked',
  ])
})

test('if the registry cannot be written, for example on a full disk, the last workspace still opens', () => {
  const { id, machineDir } = openedOnce('mine')
  // A folder with the name of the registry's temporary file makes the write fail. The name
  // contains the process id, so this works because the launch runs in the same process as the
  // test.
  mkdirSync(path.join(userDataDir, `.~workspaces.json.${process.pid}.tmp`))
  expect(placed(launch()).workspace).toMatchObject({ id, machineDir })
  // Exactly one warning is expected. Failing to note the launch must not stop it, nor be passed
  // over in silence.
  expect(problems).toEqual([expect.stringContaining('Could not note that the workspace was opened')])
})

// The cases are JSON that was cut off, an empty file, and valid JSON whose path is a number. None
// of them gives a usable path, so the workspace has to be found by other records than the
// registry.
test.each(['{"active": "mi', '', '{"workspaces": [{"id": "default"}, {"id": "mine", "path": 7}], "active": "mine"}'])(
  'if the registry is damaged (%j), the last workspace opens with its sign-ins',
  (damaged) => {
    const { id, machineDir } = openedOnce('mine')
    writeFileSync(path.join(userDataDir, 'workspaces.json'), damaged)
    // The second launch starts from whatever the first one left of the registry, so a recovery
    // that works just once would fail here.
    for (const _ of [1, 2]) expect(placed(launch()).workspace).toMatchObject({ id, machineDir })
    expect(keyOf(machineDir)).toBe('mine')
  },
)

test('a missing workspace in the app’s own data is replaced by the default one', () => {
  // The folder is created inside the app's own data, not at a place the person chose. Its loss is
  // therefore no sign of an unplugged disk, and the launch goes on to the default workspace
  // instead of reporting `lost`.
  const { id, path: folder } = createWorkspace({ color: 'red', developerMode: false, name: 'Made', userDataDir })
  setActive(id)
  expect(placed(launch()).workspace.id).toBe('made')
  rmSync(folder, { recursive: true })
  expect(launch()).toMatchObject({ kind: 'unplaced', id: 'default' })
  expect(problems).toEqual(['The active workspace "made" has no folder any more; opening the default workspace'])
})

// The last case is intact JSON with format version 3, one above the version 2 that a newly created
// workspace gets. It has its own reason, because the data is not broken.
test.each([
  ['damaged', '{"id": "01', 'damaged'],
  ['empty', '', 'damaged'],
  ['of a newer build', '{"formatVersion":3,"name":"Later"}', 'newer'],
])('a folder whose identity is %s is refused and not changed', (_, text, reason) => {
  const { path: folder, machineDir } = openedOnce('mine')
  const file = path.join(folder, '.tesselwick/workspace.json')
  writeFileSync(file, text)
  expect(launch()).toMatchObject({ kind: 'refused', refusal: { path: folder, reason } })
  // The same problem gives another verdict when the folder is pinned. `openWorkspace` ends the
  // process for `pinned-lost`, but shows a window for `refused`.
  expect(launch(folder)).toMatchObject({ kind: 'pinned-lost' })
  expect(readFileSync(file, 'utf8')).toBe(text)
  expect(keyOf(machineDir)).toBe('mine')
})

test('an empty folder, as an unplugged disk leaves behind, is refused and not changed', () => {
  const { path: folder } = openedOnce('mine')
  // Removes the content and keeps the folder itself. A folder that is gone gives `missing`, while
  // an existing one without content gives `emptied`.
  for (const name of readdirSync(folder)) rmSync(path.join(folder, name), { recursive: true })
  expect(launch()).toMatchObject({ kind: 'refused', refusal: { path: folder, reason: 'emptied' } })
  // Writing a new workspace here would put files into the mount point, where they would be hidden
  // once the disk is back.
  expect(readdirSync(folder)).toEqual([])
})

test('a folder without its records starts over with the same id, and the launch knows', () => {
  const { path: folder, machineDir } = openedOnce('mine')
  const { id } = readWorkspaceIdentity(folder)
  rmSync(path.join(folder, '.tesselwick'), { recursive: true })
  writeFileSync(path.join(folder, 'letter.txt'), 'Dear Ann')
  // The letter makes the difference from the emptied folder: other files are still there, so the
  // disk is too, and new records may be created. `openWorkspace` turns `startedOver` into the path
  // and time it keeps for later.
  expect(launch()).toMatchObject({ kind: 'placed', startedOver: true, workspace: { machineDir } })
  // The identity file was deleted with the records, so the same id can't have come from the
  // folder. It shows that this computer remembers it elsewhere.
  expect(readWorkspaceIdentity(folder).id).toBe(id)
})

test('a machine folder that another workspace left with the same local id is set aside', () => {
  const { machineDir, id } = openedOnce('mine')
  const owner = readOwner(machineDir)
  writeOwner(machineDir, 'OTHER')
  expect(placed(launch()).workspace.machineDir).toBe(machineDir)
  // The old folder was renamed as a whole, key included, and an empty one took its name. Nothing
  // of the other owner is deleted or passed on.
  expect([keyOf(machineDir), keyOf(`${machineDir}.OTHER`)]).toEqual([undefined, 'mine'])
  expect(readOwner(machineDir)).toBe(owner)
  expect(readdirSync(path.dirname(machineDir))).toContain(`${id}.OTHER`)
})

test.each([
  ['that this computer writes in, and that got another computer’s id by its sync, keeps its keys', true],
  ['that nothing on this computer ever wrote in gets none of the one that was there before', false],
])('a workspace %s', (_, isKnown) => {
  const { machineDir, path: folder } = openedOnce('mine')
  const device = newDeviceId()
  // Fixes the id of this computer in advance, so the test knows which device folder counts as its
  // own.
  writeFileSync(path.join(userDataDir, 'machine-state.json'), JSON.stringify({ deviceId: device }))
  // A device folder with this computer's id inside the workspace is the evidence that it wrote
  // there before. With it, a changed identity is taken as the same workspace after a sync. Without
  // it, the identity `OTHER` means a different workspace.
  if (isKnown) mkdirSync(path.join(workspaceLayout(folder).devicesDir, device), { recursive: true })
  writeWorkspaceIdentity(folder, { id: 'OTHER' })
  for (const _launch of [1, 2]) expect(placed(launch()).workspace.machineDir).toBe(machineDir)
  // The owner record becomes `OTHER` in both cases. The difference is whether the machine folder
  // was kept with its key or replaced by a new one.
  expect([keyOf(machineDir), readOwner(machineDir)]).toEqual([isKnown ? 'mine' : undefined, 'OTHER'])
})

test('a damaged owner record is written again, and the workspace keeps its keys', () => {
  const { path: folder, machineDir } = openedOnce('mine')
  const owner = readOwner(machineDir)
  const damage = () => writeFileSync(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.owner), '{"work')
  damage()
  expect(placed(launch()).workspace.machineDir).toBe(machineDir)
  expect([keyOf(machineDir), readOwner(machineDir)]).toEqual(['mine', owner])
  // Damaged once more, now with the workspace folder missing, so there is no identity to restore
  // the record from. An unreadable owner alone is no reason to set the machine folder aside.
  damage()
  renameSync(folder, `${folder}.away`)
  expect(launch()).toMatchObject({ kind: 'unplaced', machineDir })
  expect(keyOf(machineDir)).toBe('mine')
})

test('unknown fields of the identity survive a change', () => {
  const { path: folder } = openedOnce('mine')
  writeFileSync(path.join(folder, '.tesselwick/workspace.json'), '{"later":{"a":1},"name":"Old"}')
  // The change is merged into what the file holds. A plain overwrite with the known fields would
  // lose `later`, which a newer build may have written.
  writeWorkspaceIdentity(folder, { layoutVersion: 3 })
  expect(JSON.parse(readFileSync(path.join(folder, '.tesselwick/workspace.json'), 'utf8'))).toEqual({
    later: { a: 1 },
    name: 'Old',
    layoutVersion: 3,
  })
})

test('a requested move is made once by the next launch that can, even after an interrupted one', () => {
  const { id, path: from, machineDir } = openedOnce('mine')
  const to = path.join(root, 'picked')
  mkdirSync(to)
  requestMove({ id, to, userDataDir })
  // This launch has no upgrades to move files with, so it opens the old folder and leaves the
  // request for a later one.
  expect(placed(launch()).workspace.path).toBe(from)
  const rest: unknown[] = []
  const upgrades: Partial<WorkspaceUpgrades> = {
    moveTheRest: (given) => (rest.push([given.from, given.to]), []),
    rewriteStoredPaths: () => [],
  }

  // The data folder was moved, but the launch ended before it could record that.
  renameSync(path.join(from, '.tesselwick'), path.join(to, '.tesselwick'))
  expect(placed(launch(undefined, upgrades)).workspace).toMatchObject({ id, path: to, machineDir })
  // Although the records were already at the target, the remaining files still have to be moved.
  // The launch therefore continues the interrupted move instead of taking it as done.
  expect(rest).toEqual([[from, to]])
  expect(hasPendingMove(id, userDataDir)).toBe(false)

  const back = path.join(root, 'back')
  mkdirSync(back)
  requestMove({ id, to: back, userDataDir })
  expect(placed(launch(undefined, upgrades)).workspace).toMatchObject({ id, path: back, machineDir })
  // If the target can no longer be used, the workspace stays where it is.
  requestMove({ id, to: path.join(root, 'gone'), userDataDir })
  // The target was never created. The workspace opens where it is, and the verdict carries the
  // failed move so that the person can be told.
  expect(placed(launch(undefined, upgrades))).toMatchObject({
    workspace: { path: back },
    moveNotMade: { to: path.join(root, 'gone'), isFull: false },
  })
  // The request is dropped after the failure, so the next launch doesn't try the same target
  // again.
  expect([hasPendingMove(id, userDataDir), keyOf(machineDir)]).toEqual([false, 'mine'])
})

test('if a move cannot be recorded, for example on a full disk, the workspace still opens in its new folder', () => {
  const { id, machineDir } = openedOnce('mine')
  const to = path.join(root, 'picked')
  mkdirSync(to)
  requestMove({ id, to, userDataDir })
  const upgrades = { moveTheRest: () => [], rewriteStoredPaths: () => [] }
  const inTheWay = path.join(userDataDir, `.~workspaces.json.${process.pid}.tmp`)
  mkdirSync(inTheWay)
  // In the first round the registry can't be written: the workspace opens in `to`, but the request
  // must stay, being the record of where the files went. In the second round the write succeeds
  // and the request is removed.
  for (const isFull of [true, false]) {
    if (!isFull) rmSync(inTheWay, { recursive: true })
    expect(placed(launch(undefined, upgrades)).workspace).toMatchObject({ id, path: to, machineDir })
    expect(hasPendingMove(id, userDataDir)).toBe(isFull)
  }
  // Without upgrades or a pending request, this launch can open `to` just because the registry now
  // names it.
  expect(placed(launch()).workspace.path).toBe(to)
})

const otherDisk = '/dev/shm'
/**
 * Compares device numbers, because a rename between two file systems fails and the files have to
 * be copied. The existence check comes first, since `statSync` throws for a missing path.
 */
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(tmpdir()).dev

test.runIf(hasOtherDisk)('the old files of a move to another disk are not used, and go to the Trash once the copy has opened', async () => {
  const { id, path: from } = openedOnce('mine')
  const { id: workspaceId } = readWorkspaceIdentity(from)
  // Lies outside `root`, so `afterEach` doesn't remove it. The `finally` block below does, even if
  // an expectation fails.
  const to = mkdtempSync(path.join(otherDisk, 'picked-'))
  try {
    requestMove({ id, to, userDataDir })
    const { workspace } = placed(launch(undefined, { moveTheRest: () => [], rewriteStoredPaths: () => [] }))
    expect(workspace.path).toBe(to)
    expect([readWorkspaceIdentity(to).id, readdirSync(to)]).toEqual([workspaceId, ['.tesselwick']])
    const [aside] = readdirSync(from)
    // The old records are kept under a new name with a number at its end. Under their old name,
    // the folder could still be opened as the same workspace.
    expect([aside, readdirSync(from)]).toEqual([expect.stringMatching(/^\.tesselwick\.moved-\d+$/), [aside]])
    const trashed: string[] = []
    const clear = (isFailing: boolean) =>
      clearOldPlace({
        id,
        userDataDir,
        run: async () => ({ code: 0, stdout: '', stderr: '' }) as never,
        trash: async (paths) => (isFailing ? fail(new Error('No Trash')) : (trashed.push(...paths), ok(undefined))),
      })
    // The first attempt fails and must leave the old files noted, so that the second can trash
    // them. The third finds nothing left to do, which is why the list holds the path once.
    await expect(clear(true)).rejects.toThrow('No Trash')
    await clear(false)
    await clear(false)
    expect(trashed).toEqual([path.join(from, aside)])
  } finally {
    rmSync(to, { recursive: true })
  }
})

test('the process exits with code 1 if setup is skipped without a workspace, or if the pinned one is lost', () => {
  writeFileSync(path.join(root, 'file'), '')
  // Needs a process of its own, because `openWorkspace` can end the one it runs in. The paths go
  // through `JSON.stringify` to become valid string literals in the script.
  const script = `
    import { configureUserDataDirectory } from ${JSON.stringify(path.join(import.meta.dirname, '../../launch/user-data-folder.ts'))}
    import { openWorkspace } from ${JSON.stringify(path.join(import.meta.dirname, 'open-workspace.ts'))}
    import { getWorkspaceRun } from ${JSON.stringify(path.join(import.meta.dirname, '../run.ts'))}
    import { openElsewhereBy } from ${JSON.stringify(path.join(import.meta.dirname, 'open-mark.ts'))}
    configureUserDataDirectory()
    openWorkspace()
    console.log(getWorkspaceRun().kind)`
  const start = (environment: Record<string, string>) =>
    spawnSync(process.execPath, ['--input-type=module', '-e', script], {
      encoding: 'utf8',
      env: { ...process.env, USER_DATA_DIR: userDataDir, SKIP_ONBOARDING: 'true', ...environment },
    })
  const [unpinned, lost, fine] = [
    start({ TESSELWICK_WORKSPACE: '' }),
    start({ TESSELWICK_WORKSPACE: path.join(root, 'file') }),
    start({ TESSELWICK_WORKSPACE: path.join(root, 'room') }),
  ]
  expect(unpinned).toMatchObject({ status: 1, stderr: expect.stringContaining('so it needs TESSELWICK_WORKSPACE naming one') })
  expect(lost).toMatchObject({ status: 1, stderr: expect.stringContaining(`names ${path.join(root, 'file')}, which can't be opened`) })
  expect(fine).toMatchObject({ status: 0, stdout: expect.stringContaining('placed') })
  // The mark is released by the `exit` listener that `openWorkspace` adds. `spawnSync` returns
  // after the child has ended, so there is no need to wait before looking.
  expect(existsSync(path.join(workspaceMachineDirOf(userDataDir, 'room'), 'open.json'))).toBe(false)
})
