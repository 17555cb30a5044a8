/*
 * Moves real workspaces between two disks and checks that each known text arrives in the new
 * folder, or stays in the old one and is named to the person. `moving` builds a workspace and asks
 * for its move, `launch` makes or continues it, and `textsIn` finds files by their content, so a
 * changed name doesn't matter. Trouble comes from permissions, from replaced `fs` functions, or
 * from a child process that is cut off. Replaced functions affect the whole process, so they are
 * put back before a launch that should succeed.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs, {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { listMemories } from '../../../memories/memories.ts'
import { readProjects } from '../../../projects/projects/read-projects.ts'
import { readLeftBehind } from '../../../upgrades/left-behind.ts'
import { moveTheRest } from '../../../upgrades/move-the-rest.ts'
import { populateWorkspace } from '../identity.ts'
import { workspaceMachineDirOf } from '../machine-folder.ts'
import { readRegistry, updateRegistry } from '../registry/registry.ts'
import { resolveLaunchWorkspace } from './launch-verdict.ts'
import { hasPendingMove, isUnmovedDue, requestMove, requestUnmoved } from './move.ts'
import { registerWorkspaceFolder } from './register-folder.ts'
import type { WorkspaceUpgrades } from './upgrades.ts'

/**
 * A rename can't cross from one file system to another, so a move to this one has to copy. Where
 * it is missing, or is the same device as the temporary folder, the tests are skipped.
 */
const OTHER_DISK = '/dev/shm'
const hasOtherDisk = existsSync(OTHER_DISK) && statSync(OTHER_DISK).dev !== statSync(tmpdir()).dev
/**
 * File names on Linux end at 255 bytes, so this one has room for just six more if something is
 * added to it during the move.
 */
const LONG = `${'long'.repeat(62)}y` // 249 bytes
/**
 * The bytes fc and df aren't valid UTF-8 here. As a string, the name would lose them and no longer
 * lead to the file, so it stays a buffer.
 */
const LATIN = Buffer.from('Gr\xfc\xdfe.txt', 'latin1')

/** Everything that the person has, by its text. */
const TEXTS = ['plan', 'letter', 'photo', 'deep photo', 'long', 'greeting', 'deep greeting', 'memory', 'chat', 'sent photo']

function moving() {
  const folderOn = (disk: string) => {
    const folder = realpathSync(mkdtempSync(path.join(disk, 'moved-')))
    onTestFinished(() => {
      fs.chmodSync(folder, 0o700)
      rmSync(folder, { recursive: true, force: true })
    })
    return folder
  }
  const root = folderOn(tmpdir())
  const userDataDir = path.join(root, 'data')
  const [from, to] = [path.join(root, 'mine'), path.join(folderOn(OTHER_DISK), 'Tesselwick')]
  populateWorkspace({ color: 'red', dir: from, name: 'mine' })
  mkdirSync(to)
  const write = (name: string | Buffer, text: string, folder = from) => {
    const file = Buffer.concat([Buffer.from(`${folder}/`), Buffer.from(name)])
    mkdirSync(path.dirname(file.toString('latin1')), { recursive: true })
    writeFileSync(file, text)
  }
  write('plan.txt', 'plan')
  write('Files/letter.txt', 'letter')
  write('photo.jpg', 'photo')
  write('Files/Trip/photo.jpg', 'deep photo')
  write(LONG, 'long')
  write(LATIN, 'greeting')
  write(Buffer.concat([Buffer.from('Files/'), LATIN]), 'deep greeting')
  write('Memory/Sam.md', 'memory')
  write('.tesselwick/chats/a/words', 'chat')
  write('.tesselwick/chats/a/attachments/photo.jpg', 'sent photo')
  const id = registerWorkspaceFolder({ dir: from, userDataDir })!
  updateRegistry({ userDataDir, change: (registry) => ({ ...registry, active: id }) })
  const launch = (more: Partial<WorkspaceUpgrades> = {}) =>
    resolveLaunchWorkspace({
      log: silentLogger,
      packaged: true,
      userDataDir,
      upgrades: { moveTheRest, rewriteStoredPaths: () => [], ...more },
    })
  launch()
  requestMove({ id, to, userDataDir })
  const named = () => readLeftBehind(workspaceMachineDirOf(userDataDir, id)).left
  return { from, id, launch, named, root, to, userDataDir, write }
}

/** The texts of all files that can be read, with their paths. */
function textsIn(folder: string): Map<string, string> {
  const texts = new Map<string, string>()
  const look = (at: Buffer) => {
    for (const name of readdirSync(at, 'buffer')) {
      const place = Buffer.concat([at, Buffer.from('/'), name])
      if (fs.lstatSync(place).isDirectory()) {
        // Folders with this start hold originals that were set aside after a copy. Counting them
        // would make a file that has arrived look as if it had stayed.
        if (!name.toString().startsWith('.tesselwick.moved-')) look(place)
      } else texts.set(readFileSync(place, 'utf8'), place.toString())
    }
  }
  if (existsSync(folder)) look(Buffer.from(folder))
  return texts
}

const original = { readSync: fs.readSync, writeSync: fs.writeSync }
/**
 * Modules that import functions of `node:fs` by name see a change of the `fs` object only after
 * `syncBuiltinESMExports`, both when a function is replaced and when it is put back.
 */
const mended = () => {
  Object.assign(fs, original)
  syncBuiltinESMExports()
}
afterEach(mended)
/** Makes the disk fail with this code for each file whose open path contains the words. */
function failing(call: 'readSync' | 'writeSync', code: string, words: string) {
  Object.assign(fs, {
    [call](file: number, ...more: unknown[]) {
      // A file descriptor doesn't tell its path, but Linux shows it as a link under
      // `/proc/self/fd`. For `writeSync`, the words have to occur in the path that is written to.
      if (fs.readlinkSync(`/proc/self/fd/${file}`).includes(words)) throw Object.assign(new Error(code), { code })
      return Reflect.apply(original[call], fs, [file, ...more])
    },
  })
  syncBuiltinESMExports()
}

type Moving = ReturnType<typeof moving>
/**
 * Root can read files whatever their permissions are, so mode 0 holds nothing back there and other
 * results are expected.
 */
const isRoot = process.getuid?.() === 0

const places: [string, (given: Moving) => { left: string[]; mend?: () => void }][] = [
  ['nothing is wrong', () => ({ left: [] })],
  [
    'some of it can’t be read',
    ({ from }) => {
      const shut = ['photo.jpg', 'Files/Trip', '.tesselwick/chats/a/attachments']
      for (const name of shut) fs.chmodSync(path.join(from, name), 0)
      return {
        left: isRoot ? [] : shut,
        mend: () => shut.forEach((name) => existsSync(path.join(from, name)) && fs.chmodSync(path.join(from, name), 0o700)),
      }
    },
  ],
  [
    'the old disk has bad sectors',
    () => {
      // Three files have this in their path, and each is expected by itself while the rest of its
      // folder moves on. In the data folder, only an attachment may be left like this: any other
      // file there stops the whole move.
      failing('readSync', 'EIO', 'photo.jpg')
      return { left: ['photo.jpg', 'Files/Trip/photo.jpg', '.tesselwick/chats/a/attachments/photo.jpg'], mend: mended }
    },
  ],
  [
    'the new disk has no room for some of it',
    () => {
      // A full disk is treated differently from an unreadable file: although just the photo in
      // `Trip` fails, the whole `Files` folder is expected to stay.
      failing('writeSync', 'ENOSPC', 'Trip')
      return { left: ['Files'], mend: mended }
    },
  ],
  [
    'names are taken',
    ({ to, write }) => {
      write('plan.txt', 'their plan', to)
      write('Files/letter.txt', 'their letter', to)
      write('Memory', 'not a folder', to)
      return { left: [] }
    },
  ],
]

test.runIf(hasOtherDisk).each(places)('a workspace arrives whole on another disk, or is named and comes later: %s', (_, spoil) => {
  const given = moving()
  const { from, id, launch, named, to, userDataDir } = given
  const { left, mend } = spoil(given)
  for (const _launch of [1, 2]) {
    expect(launch()).toMatchObject({ kind: 'placed', workspace: { path: to } })
    expect(hasPendingMove(id, userDataDir)).toBe(false)
    expect(
      named()
        .map(({ where }) => path.relative(from, where))
        .toSorted(),
    ).toEqual(left.toSorted())
  }
  mend?.()
  const [arrived, stayed] = [textsIn(to), textsIn(from)]
  // Each text has to be in exactly one of the two folders, and one that stayed has to be covered
  // by the list. With `Files` on the list, `Files/Trip/photo.jpg` is covered because its path
  // starts with that folder.
  for (const text of TEXTS) {
    const place = stayed.get(text)
    expect([text, arrived.has(text), place !== undefined && named().some(({ where }) => place.startsWith(where))]).toEqual([
      text,
      place === undefined,
      place !== undefined,
    ])
  }
  // By itself, a launch passes over costly files unless their size is known and there is room. The
  // request lifts that, so now the old folder has to become empty.
  requestUnmoved({ id, userDataDir })
  launch()
  expect([named(), isUnmovedDue(userDataDir), Array.from(textsIn(from).keys())]).toEqual([[], false, []])
  expect(TEXTS.filter((text) => !textsIn(to).has(text))).toEqual([])
})

test.runIf(hasOtherDisk)(
  'only the app’s data leaves a folder that also holds the person’s other files, and paths to these stay',
  async () => {
    const { from, id, launch, named, to, userDataDir, write } = moving()
    write('Memory/Cards/rules.txt', 'rules')
    write('Projects/House/.tesselwick-project', 'house')
    write('Projects/House/AGENTS.md', 'Be brief.')
    write('Projects/House/offer.pdf', 'offer')
    write('Skills/Tea/SKILL.md', 'skill')
    // This replaces the request that `moving` made, as no launch has acted on it yet.
    requestMove({ id, isDataOnly: true, to, userDataDir })
    const shut = ['.tesselwick/chats/a/attachments/photo.jpg', 'Projects/House/AGENTS.md'].map((name) => path.join(from, name))
    if (!isRoot) for (const file of shut) fs.chmodSync(file, 0)
    const moves: unknown[] = []
    const rewriteStoredPaths = (given: { moves: readonly unknown[] }) => (moves.push(...given.moves), [])
    for (const _launch of [1, 2]) expect(launch({ rewriteStoredPaths })).toMatchObject({ kind: 'placed', workspace: { path: to } })
    expect(named().map(({ where }) => where)).toEqual(isRoot ? [] : shut.toReversed())
    if (!isRoot) for (const file of shut) fs.chmodSync(file, 0o600)
    // What was forgotten since doesn't come back.
    rmSync(path.join(to, 'Skills'), { recursive: true })
    // `rmSync` without `force` would have failed if the skill hadn't been copied, so it had
    // arrived. This launch fetches what can be read again, and must not bring the skill back too.
    launch({ rewriteStoredPaths })
    // The last two texts, the chat and its photo, are in the data folder and leave the old place.
    // The memory and the project's instructions are expected in both folders afterwards.
    const [moved, stayed] = [TEXTS.slice(-2), [...TEXTS.slice(0, -2), 'rules', 'offer', 'Be brief.', 'skill']]
    expect([named(), [...moved, ...stayed].filter((text) => textsIn(from).has(text))]).toEqual([[], stayed])
    expect([...moved, ...stayed].filter((text) => textsIn(to).has(text))).toEqual([...moved, 'memory', 'Be brief.'])
    expect(await listMemories(path.join(to, 'Memory'))).toMatchObject([{ name: 'Sam', text: 'memory' }])
    expect(await readProjects(to)).toMatchObject([{ id: 'house', name: 'House', instructions: 'Be brief.' }])
    const ofData = { from: path.join(from, '.tesselwick'), to: path.join(to, '.tesselwick'), isWhole: true }
    // Paths are rewritten after the first launch, and then only after one that brought something.
    // The second brings nothing, as both files are still shut, and the third brings them, which
    // makes two. For root nothing stays behind, so it is one.
    expect(moves).toEqual(isRoot ? [ofData] : [ofData, ofData])
  },
)

test.runIf(hasOtherDisk)('a workspace that moves back finds there what had stayed', () => {
  const { from, id, launch, named, to, userDataDir } = moving()
  failing('readSync', 'EIO', 'Trip')
  launch()
  expect(named()).toHaveLength(1)
  mended()
  // The list still names the photo in the folder that is now the target. Its entry has to go
  // without a move, since the file is already where it belongs.
  requestMove({ id, to: from, userDataDir })
  for (const _launch of [1, 2]) expect(launch()).toMatchObject({ kind: 'placed', workspace: { path: from } })
  expect([named(), Array.from(textsIn(to).keys())]).toEqual([[], []])
  expect(TEXTS.filter((text) => !textsIn(from).has(text))).toEqual([])
  expect(readFileSync(path.join(from, 'Files/Trip/photo.jpg'), 'utf8')).toBe('deep photo')
})

test.runIf(hasOtherDisk)('what had stayed is no longer taken along once another workspace is in the old folder', () => {
  const { from, id, launch, named, to, userDataDir, write } = moving()
  failing('writeSync', 'ENOSPC', 'Trip')
  launch()
  mended()
  // The data folder has left by now, so another workspace can be made here. From then on the
  // identity in this folder differs from the moved one's, which makes `Files` off limits.
  populateWorkspace({ color: 'red', dir: from, id: 'another', name: 'another' })
  write('Files/new.txt', 'new')
  requestUnmoved({ id, userDataDir })
  expect(launch()).toMatchObject({ kind: 'placed', workspace: { path: to } })
  expect(['letter', 'new', 'deep photo'].map((text) => textsIn(from).has(text))).toEqual([true, true, true])
  expect(named()).toEqual([{ where: path.join(from, 'Files'), reason: 'Another workspace is in that folder now.' }])
})

test.runIf(hasOtherDisk)('a workspace stays whole where it is if its chats can’t be read, and the file is named', () => {
  const { from, launch, to } = moving()
  // This file isn't an attachment, so failing to copy it stops the move before the registry names
  // the new folder. That folder has to be empty afterwards, without a partial copy.
  failing('readSync', 'EIO', 'words')
  const uncopied = path.join(from, '.tesselwick/chats/a/words')
  expect(launch()).toMatchObject({ kind: 'placed', workspace: { path: from }, moveNotMade: { to, uncopied } })
  mended()
  const stayed = textsIn(from)
  expect([TEXTS.filter((text) => !stayed.has(text)), readdirSync(to)]).toEqual([[], []])
})

/** Starts the app's part that moves, and ends it with this change of the file system, if any. */
async function launchAlone({ userDataDir }: Moving, before = '') {
  // The modules are imported only after `fs` was changed, so they already load with the changed
  // functions.
  const script = `
    import fs from 'node:fs'
    import { syncBuiltinESMExports } from 'node:module'
    ${before}
    syncBuiltinESMExports()
    const { resolveLaunchWorkspace } = await import(${JSON.stringify(path.join(import.meta.dirname, 'launch-verdict.ts'))})
    const { moveTheRest } = await import(${JSON.stringify(path.join(import.meta.dirname, '../../../upgrades/move-the-rest.ts'))})
    const log = { debug() {}, error() {}, info() {}, warn() {} }
    resolveLaunchWorkspace({ log, packaged: true, userDataDir: ${JSON.stringify(userDataDir)}, upgrades: { moveTheRest, rewriteStoredPaths: () => [] } })`
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['ignore', 'ignore', 'inherit'] })
  const [code, signal] = (await once(child, 'exit')) as [number | null, string | null]
  return signal ?? code
}
/**
 * Runs `then` right before the given rename. Renames to a `.json` file go through uncounted, so
 * saving such files doesn't shift the number, and `which` limits the count to sources with that
 * text. With a count of 3, two renames are made before `then` runs.
 */
const atRename = (count: number, then: string, which = '') => `
    const { renameSync } = fs
    let renames = 0
    fs.renameSync = (...given) => {
      if (String(given[1]).includes('.json')) return renameSync(...given)
      if (String(given[0]).includes('${which}') && ++renames === ${count}) { ${then} }
      return renameSync(...given)
    }`

test.runIf(hasOtherDisk)(
  'a workspace arrives whole, wherever its move is killed',
  async () => {
    const ends: unknown[] = []
    await Promise.all(
      [2, 3, 4, 5, 7, 9, 12, 15].map(async (count) => {
        const given = moving()
        const { from, launch, named, to } = given
        const shut = path.join(from, '.tesselwick/chats/a/attachments')
        fs.chmodSync(shut, 0)
        ends.push(await launchAlone(given, atRename(count, `process.kill(process.pid, 'SIGKILL')`)))
        expect(launch()).toMatchObject({ kind: 'placed', workspace: { path: to } })
        expect(named().map(({ where }) => where)).toEqual(isRoot ? [] : [shut])
        if (!isRoot) fs.chmodSync(shut, 0o700)
        launch()
        expect([named(), Array.from(textsIn(from).keys())]).toEqual([[], []])
        const arrived = textsIn(to)
        expect(TEXTS.filter((text) => !arrived.has(text))).toEqual([])
      }),
    )
    // If a count is larger than the number of renames, that process ends without being killed. At
    // least one must have been killed, or the test would have shown nothing.
    expect(ends).toContain('SIGKILL')
  },
  60_000,
)

test.runIf(hasOtherDisk)('a workspace arrives whole if the app is started twice', async () => {
  const given = moving()
  // The move lock makes one process wait. It then finds nothing left to do, which is no failure,
  // so both exit with 0.
  expect(await Promise.all([launchAlone(given), launchAlone(given)])).toEqual([0, 0])
  expect([given.named(), Array.from(textsIn(given.from).keys())]).toEqual([[], []])
  expect(TEXTS.filter((text) => !textsIn(given.to).has(text))).toEqual([])
  expect(readRegistry(given.userDataDir).workspaces.find(({ id }) => id === given.id)?.path).toBe(given.to)
})

test.runIf(hasOtherDisk)('a move waits for its new disk if that is unplugged in between, and goes on when it is back', async () => {
  const given = moving()
  const { from, id, launch, to, userDataDir } = given
  // An empty folder in place of the disk looks like a mount point whose disk is gone. `renameSync`
  // is the function that `atRename` took before its change, so this rename isn't counted.
  const unplug = `renameSync(${JSON.stringify(to)}, ${JSON.stringify(`${to}.away`)}); fs.mkdirSync(${JSON.stringify(to)})`
  await launchAlone(given, atRename(3, unplug, '.moving'))
  expect(hasPendingMove(id, userDataDir)).toBe(true)
  const halves = new Set([...textsIn(from).keys(), ...textsIn(`${to}.away`).keys()])
  expect([TEXTS.filter((text) => !halves.has(text)), textsIn(to).size]).toEqual([[], 0])
  expect(launch()).toMatchObject({ kind: 'refused', refusal: { path: to, reason: 'emptied' } })
  rmSync(to, { recursive: true })
  renameSync(`${to}.away`, to)
  expect(launch()).toMatchObject({ kind: 'placed', workspace: { path: to } })
  expect([hasPendingMove(id, userDataDir), Array.from(textsIn(from).keys())]).toEqual([false, []])
  expect(TEXTS.filter((text) => !textsIn(to).has(text))).toEqual([])
})

test.runIf(hasOtherDisk)('what is still on an unplugged old disk comes when that is back', () => {
  const given = moving()
  const { from, launch, named, to } = given
  // The move was interrupted right after its first part.
  fs.cpSync(path.join(from, '.tesselwick'), path.join(to, '.tesselwick'), { recursive: true })
  // The data folder is now only in the new place, while the registry still names the old one. The
  // launch has to recognize it by its identity and go on with the remaining files.
  rmSync(path.join(from, '.tesselwick'), { recursive: true })
  const away = `${from}.away`
  renameSync(from, away)
  expect(launch()).toMatchObject({ kind: 'placed', workspace: { path: to } })
  expect(named()).toEqual([{ where: from, reason: 'Its disk isn’t connected.' }])
  renameSync(away, from)
  launch()
  expect([named(), Array.from(textsIn(from).keys())]).toEqual([[], []])
  expect(TEXTS.filter((text) => !textsIn(to).has(text))).toEqual([])
})
