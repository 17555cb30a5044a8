/*
 * Takes a test app through choosing a workspace's folder and compares the answer with what is on
 * disk: the folder's own record, the registry and the machine folders. Where a test goes on after
 * a restart or a quit, it ends the app and launches another one with the same `home`, so the files
 * left by one launch decide how the next one begins. In between, tests rename, empty or damage
 * folders by hand. Two ids have to be kept apart throughout: the one in the folder's record and
 * the one in the registry, which also names the machine folder with the keys.
 */
import { execFileSync } from 'node:child_process'
import fs, { existsSync, globSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import path from 'node:path'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestApp } from '../../../../tests/windows/open-app.ts'
import { reachWorkspaceRecord } from './reach-record.ts'

/**
 * Taken before a test replaces `fs.mkdirSync`. The replacement below passes other paths on to this
 * one; through `fs` it would call itself without end.
 */
const { mkdirSync: mkdir } = fs
/**
 * Root can write to a folder whatever its mode says, so the cases with a locked folder would fail.
 * Windows has no `getuid`, which counts as not root.
 */
const isRoot = process.getuid?.() === 0
const identityOf = (folder: string) => JSON.parse(readFileSync(path.join(folder, '.tesselwick/workspace.json'), 'utf8')) as { id: string }
const registryIn = (home: string) =>
  JSON.parse(readFileSync(path.join(home, 'data/workspaces.json'), 'utf8')) as {
    active: string
    workspaces: { id: string; path: string }[]
  }

/** Opens an app that doesn't know where its workspace is. */
async function launch(home?: string) {
  // With an earlier launch's `home`, the app finds the registry and the machine folders that this
  // launch left.
  const app = await openTestApp({ isPinned: false, ...(home !== undefined && { home }) })
  await app.opened
  const page = await app.load()
  const state = async () => {
    // The state is a live stream that doesn't have to end. Returning from the loop closes it after
    // the first value, so each call asks anew, while `initial` stays what the page got when it
    // loaded.
    for await (const now of await page.client.setup.live.state()) return now
    throw new Error('No state came')
  }
  const step = async () => (await state()).step
  const end = async () => {
    // Wait for the exit as well, so that two apps don't work in the same `home` when a test
    // launches the next one.
    await app.quitting.leave(0)
    await app.exited
  }
  return { ...app, ...page, step, end, initial: page.api.initialSetupState }
}

/**
 * Writes just the record, so the registry doesn't know this workspace. `more` comes last and wins:
 * `{ formatVersion: 99 }` replaces the 2.
 */
function otherWorkspace(home: string, name: string, id: string, more: object = {}) {
  const folder = path.join(home, name)
  mkdirSync(path.join(folder, '.tesselwick'), { recursive: true })
  writeFileSync(
    path.join(folder, '.tesselwick/workspace.json'),
    JSON.stringify({ id, name, formatVersion: 2, settingsVersion: 2, ...more }),
  )
  return folder
}

test('the first folder is created, and setup continues after it, even in the next launch', async () => {
  const first = await launch()
  const { client, home, initial } = first
  expect(initial).toMatchObject({ step: 'folder', back: null, facts: { hasWorkspace: false, lostFolder: null } })
  const folder = path.join(home, 'Tesselwick')
  // Two calls, like after a double-click.
  const placed = await Promise.all([1, 2].map(() => client.workspaces.place({ create: true, path: folder })))
  // `placeFirstFolder` keeps its promise while it is placing, so the second call shares the first
  // one's result instead of finding the folder already made.
  expect(placed).toEqual([{ kind: 'placed' }, { kind: 'placed' }])
  expect(await first.step()).toBe('ai')
  await client.workspace.chats.ensure({ firstWords: 'Hello', sessionId: StoreId.newSessionId() })
  expect(readdirSync(path.join(folder, '.tesselwick/chats'))).toHaveLength(1)
  await expect(client.workspaces.place({ path: folder })).rejects.toThrow('The workspace has a folder')
  // The registry keeps the id `default` from the first launch. The id in the folder's record is a
  // different one, newly minted by `placeWorkspace`.
  expect(registryIn(home)).toMatchObject({ active: 'default', workspaces: [{ id: 'default', path: folder }] })
  await client.setup.answer({ step: 'ai' })
  await first.end()

  const second = await launch(home)
  expect(second.initial).toMatchObject({ step: 'look', back: 'ai', facts: { folderSettled: true } })
  await second.client.setup.back({ step: 'look' })
  expect(await second.step()).toBe('ai')
  await second.client.setup.finish()
  expect(await second.step()).toBeNull()
})

test('an unsuitable folder for the workspace is refused, and not changed', async () => {
  const { client, home } = await launch()
  const taken = path.join(home, 'taken')
  mkdirSync(path.join(taken, '.tesselwick'), { recursive: true })
  const newer = otherWorkspace(home, 'newer', 'N', { formatVersion: 99 })
  const damaged = otherWorkspace(home, 'damaged', 'D')
  const file = path.join(damaged, '.tesselwick/workspace.json')
  // Cut off in the middle, like a file that is still syncing. This is answered with `unreachable`
  // instead of `refused`, which is why the helper below falls back to the answer's kind.
  writeFileSync(file, '{"id": "D')
  const locked = path.join(home, 'locked')
  // The owner may list and enter this folder, but not write to it.
  mkdirSync(locked, { mode: 0o500 })
  const refused = async (at: string) => {
    const answer = await client.workspaces.place({ create: true, path: path.join(home, at) })
    return answer.kind === 'refused' ? answer.reason : answer.kind
  }
  const reasons = []
  // One after the other, because simultaneous calls would share a single placement and all get the
  // answer for `taken`.
  for (const at of ['taken', 'newer', 'damaged', 'data/inside', 'no/such', ...(isRoot ? [] : ['locked', 'locked/new'])])
    reasons.push(await refused(at))
  expect(reasons).toEqual(['taken', 'newer', 'unreachable', 'own-data', 'unwritable', ...(isRoot ? [] : ['unwritable', 'unwritable'])])
  expect([readdirSync(taken), readFileSync(file, 'utf8'), identityOf(newer)]).toEqual([
    ['.tesselwick'],
    '{"id": "D',
    expect.objectContaining({ id: 'N' }),
  ])
  // `no/such` has no parent folder. Its reason is `unwritable`, not the `missing` that a failed
  // `mkdirSync` with ENOENT leads to in the next test, so it was refused before anything was
  // created.
  expect(existsSync(path.join(home, 'no'))).toBe(false)
  expect(registryIn(home).workspaces).toHaveLength(1)
})

// The first three codes are translated by `refusedWrite`. ENOENT says nothing about the disk or
// its permissions, so `checkPicked` checks the folder again and finds it missing.
test.each([
  ['ENOSPC', 'full'],
  ['EDQUOT', 'full'],
  ['EPERM', 'unwritable'],
  ['ENOENT', 'missing'],
])('if the system answers %s to a new folder for the workspace, the reason is “%s”', async (code, reason) => {
  const { client, home } = await launch()
  const folder = path.join(home, 'Tesselwick')
  const made = vi.spyOn(fs, 'mkdirSync').mockImplementation((place, options) => {
    if (place === folder) throw Object.assign(new Error(code), { code })
    return mkdir(place, options)
  })
  // Named imports from `node:fs` don't follow a change to the `fs` object by themselves. Without
  // this call, `pick.ts` would go on using the real function.
  syncBuiltinESMExports()
  // Restore first, then sync; the other way round, the named imports would keep the replacement
  // for the tests that follow.
  onTestFinished(() => {
    made.mockRestore()
    syncBuiltinESMExports()
  })
  expect(await client.workspaces.place({ create: true, path: folder })).toEqual({ kind: 'refused', reason })
})

test.runIf(process.platform !== 'win32')('callers wait for a slow disk as long as they want, and it is only read once', async () => {
  const { home } = await launch()
  const folder = path.join(home, 'slow')
  const record = path.join(folder, '.tesselwick/workspace.json')
  mkdirSync(path.dirname(record), { recursive: true })
  // Opening a pipe to read it blocks until somebody writes, while `stat` answers at once. So
  // `readOnce` gets as far as `readFile` and hangs there, as on a disk that has stopped answering.
  execFileSync('mkfifo', [record])
  const patient = reachWorkspaceRecord(folder)
  // This call joins the reading that `patient` began and gives up on it after 20 ms. Its timeout
  // ends only its own wait, not the reading.
  expect(await reachWorkspaceRecord(folder, 20)).toEqual({ kind: 'lost', reason: 'slow' })
  // Something has to read the pipe, because a writer waits until somebody opens it.
  await writeFile(record, '{}')
  // The record's content isn't examined here, so `{}` without an id is enough for `ready`.
  expect(await patient).toEqual({ kind: 'ready' })
})

test('a workspace that this computer knows is opened by a restart, with its keys', async () => {
  const { client, desktop, home } = await launch()
  const restarts = vi.spyOn(desktop.capabilities.launches, 'restart')
  const known = otherWorkspace(home, 'Choir', 'CHOIR')
  const machine = path.join(home, 'data/machines/choir')
  mkdirSync(machine, { recursive: true })
  // `CHOIR` is the id in the folder's record, `choir` the one in the registry and the name of the
  // machine folder.
  const entry = { id: 'choir', path: known, workspaceId: 'CHOIR' }
  writeFileSync(path.join(home, 'data/workspaces.json'), JSON.stringify({ active: 'default', workspaces: [entry] }))
  expect(await client.workspaces.place({ path: known })).toEqual({ kind: 'relaunching' })
  expect(restarts).toHaveBeenCalledOnce()
  expect(registryIn(home).active).toBe('choir')
  // The answer is stored in the machine folder of the workspace that opens next, not in that of
  // the running one, so the restarted app doesn't ask for a folder again.
  expect(JSON.parse(readFileSync(path.join(machine, 'state.json'), 'utf8'))).toMatchObject({
    setup: { answered: { folder: expect.any(Number) as number } },
  })
})

test('if the workspace does not start in the first folder, the person can choose another one', async () => {
  const { client, desktop, end, home } = await launch()
  const restarts = vi.spyOn(desktop.capabilities.launches, 'restart')
  const { startPlacedWorkspacesWith } = await import('./place.ts')
  // Replaces the start function that the app has set, so this has to come after `launch`.
  startPlacedWorkspacesWith(() => Promise.reject(new Error('EIO: i/o error, open')))
  const [first, other] = ['Network', 'Here'].map((name) => path.join(home, name))
  await expect(client.workspaces.place({ create: true, path: first })).rejects.toThrow('Internal server error')
  // The failed start came after `placeRun`, so the process already has a workspace in `first`.
  // `runToPlace` accepts a different folder for the same workspace, but this needs a restart.
  expect(await client.workspaces.place({ create: true, path: other })).toEqual({ kind: 'relaunching' })
  expect(restarts).toHaveBeenCalledOnce()
  await end()

  const again = await launch(home)
  expect(again.initial).toMatchObject({ step: 'ai' })
  expect(await again.client.workspaces.current()).toMatchObject({ path: other })
})

test('a lost workspace is only found where its own record is, and a new one in its place does not take its id', async () => {
  const first = await launch()
  const { home } = first
  const folder = path.join(home, 'Disk')
  await first.client.workspaces.place({ create: true, path: folder })
  const { id } = identityOf(folder)
  await first.end()
  const away = path.join(home, 'away')
  renameSync(folder, away)

  const second = await launch(home)
  expect(second.initial).toMatchObject({ step: 'folder', facts: { lostFolder: { path: folder, reason: 'missing' } } })
  const reach = () => second.client.workspaces.reachLost()
  expect(await reach()).toEqual({ kind: 'lost', reason: 'missing' })
  mkdirSync(folder)
  // The path answers again, but without the workspace, like an empty mount point. A workspace with
  // another id in that place counts the same.
  expect(await reach()).toEqual({ kind: 'lost', reason: 'emptied' })
  otherWorkspace(home, 'Disk', 'OTHER')
  expect(await reach()).toEqual({ kind: 'lost', reason: 'emptied' })
  renameSync(folder, path.join(home, 'other'))
  renameSync(away, folder)
  expect(await reach()).toEqual({ kind: 'ready' })
  expect(await second.client.workspaces.place({ path: folder })).toEqual({ kind: 'placed' })
  expect(identityOf(folder).id).toBe(id)
  await second.end()

  renameSync(folder, away)
  const third = await launch(home)
  const restarts = vi.spyOn(third.desktop.capabilities.launches, 'restart')
  // Stands for a sign-in of the old workspace. It shows later whether the new one has taken it
  // over.
  const key = path.join(home, 'data/machines/default/keys/a.enc')
  mkdirSync(path.dirname(key), { recursive: true })
  writeFileSync(key, 'key')
  const fresh = path.join(home, 'Fresh')
  expect(await third.client.workspaces.place({ create: true, path: fresh })).toEqual({ kind: 'relaunching' })
  expect(restarts).toHaveBeenCalledOnce()
  await third.end()
  const fourth = await launch(home)
  expect(fourth.initial).toMatchObject({ step: 'ai' })
  // The new workspace gets an id and a machine folder of its own, after its folder's name.
  // `default` stays with the lost one, which can therefore return with its keys.
  expect(await fourth.client.workspaces.current()).toMatchObject({ id: 'fresh', path: fresh })
  expect([identityOf(fresh).id === id, existsSync(path.join(home, 'data/machines/fresh/keys/a.enc'))]).toEqual([false, false])

  // The folder may come back. Its sign-ins are still there.
  renameSync(away, folder)
  await fourth.client.workspaces.switch({ id: 'default' })
  await fourth.end()
  const fifth = await launch(home)
  expect(await fifth.client.workspaces.current()).toMatchObject({ id: 'default', path: folder })
  expect([identityOf(folder).id, readFileSync(key, 'utf8')]).toEqual([id, 'key'])
})

test('a workspace with a damaged record and no copy of it opens if the person says so', async () => {
  const first = await launch()
  const { home } = first
  const folder = path.join(home, 'Disk')
  await first.client.workspaces.place({ create: true, path: folder })
  const { id } = identityOf(folder)
  await first.end()
  // With a copy left in a machine folder, this would not be the case that the test is about.
  for (const copy of globSync(`${home}/data/machines/*/workspace.json`)) rmSync(copy)
  writeFileSync(path.join(folder, '.tesselwick/workspace.json'), '')

  const second = await launch(home)
  const restarts = vi.spyOn(second.desktop.capabilities.launches, 'restart')
  const { reachLost, lost, place } = second.client.workspaces
  expect(await lost()).toMatchObject({ reason: 'damaged', opensAnyway: false })
  // Only `Date` is moved, by 70 seconds. Timers stay real, so the waits inside the app still end.
  vi.useFakeTimers({ now: Date.now() + 70_000, toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  // The order counts: `lost` has to be asked after `reachLost` has looked at the folder at the
  // later time.
  expect([await reachLost(), await lost()]).toMatchObject([{ kind: 'lost', reason: 'damaged' }, { opensAnyway: true }])
  expect(await reachLost({ anyway: true })).toEqual({ kind: 'ready' })
  expect(await place({ path: folder })).toEqual({ kind: 'relaunching' })
  // Neither the emptied record nor a copy held the id any more, yet it is the old one. A workspace
  // begun anew would have got another.
  expect([restarts.mock.calls.length, identityOf(folder).id]).toEqual([1, id])
})

test('whoever deleted or moved their folder begins anew in the same place, and the old one keeps its sign-ins', async () => {
  const first = await launch()
  const { home } = first
  const folder = path.join(home, 'Tesselwick')
  await first.client.workspaces.place({ create: true, path: folder })
  const { id } = identityOf(folder)
  await first.end()
  const key = path.join(home, 'data/machines/default/keys/a.enc')
  mkdirSync(path.dirname(key), { recursive: true })
  writeFileSync(key, 'key')
  // Too far away to be found.
  const away = path.join(home, 'far/away/Old')
  mkdirSync(path.dirname(away), { recursive: true })
  renameSync(folder, away)

  const second = await launch(home)
  expect(second.initial?.facts.lostFolder).toEqual({ path: folder, reason: 'missing', isDiskThere: true })
  vi.spyOn(second.desktop.capabilities.launches, 'restart')
  // The path is the same as before, but the workspace isn't: it becomes `tesselwick`, and
  // `default` keeps its keys for the folder that was moved away.
  expect(await second.client.workspaces.place({ create: true, path: folder })).toEqual({ kind: 'relaunching' })
  await second.end()
  const third = await launch(home)
  expect(third.initial).toMatchObject({ step: 'ai', facts: { hasWorkspace: true } })
  expect(await third.client.workspaces.current()).toMatchObject({ id: 'tesselwick', path: folder })
  expect([identityOf(folder).id === id, existsSync(path.join(home, 'data/machines/tesselwick/keys/a.enc'))]).toEqual([false, false])

  vi.spyOn(third.desktop.capabilities.launches, 'restart')
  // `isMoved` makes this the known workspace at a new path instead of a copy, so `default` follows
  // its folder and finds its key.
  expect(await third.client.workspaces.open({ isMoved: true, path: away })).toMatchObject({ outcome: 'relaunching' })
  await third.end()
  const fourth = await launch(home)
  expect(await fourth.client.workspaces.current()).toMatchObject({ id: 'default', path: away })
  expect([identityOf(away).id, readFileSync(key, 'utf8'), identityOf(folder).id === id]).toEqual([id, 'key', false])
})
