/*
 * Runs the settings upgrades through real launches on a throwaway directory tree and checks which
 * files end up where. A test describes its starting state as a map of file names to contents,
 * `computer` writes it to disk, `open` registers a folder as the active workspace, and `launch`
 * resolves that workspace and returns it with the lines logged on the way. Files have to be
 * written before `open`, because a folder without a workspace isn't registered. Several tests
 * launch more than once to show that a finished upgrade stays finished, or that a stopped one goes
 * on.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
  type Dirent,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test } from 'vitest'
import { machinePreferencesIn, workspacePreferencesIn } from '../../../base/preferences.ts'
import { readWorkspaceIdentity } from '../identity.ts'
import { placeWorkspace } from '../placing/place-workspace.ts'
import { defaultWorkspacePath, updateRegistry, type RegistryEntry } from '../registry/registry.ts'
import { resolveLaunchWorkspace } from './launch-verdict.ts'
import { registerWorkspaceFolder } from './register-folder.ts'
import { settingsUpgrades } from './settings-upgrades.ts'

type Files = Record<string, string | object>

/** A computer with these files from an earlier version. `data` is the user-data folder. */
function computer(files: Files) {
  // The temporary folder can itself lie behind a link, as on macOS. With the real path, expected
  // paths equal those that the app has resolved.
  const base = realpathSync(mkdtempSync(path.join(tmpdir(), 'settings-')))
  const { HOME } = process.env
  // `launch` passes no `home`, so this variable is what puts the work folders under `base` rather
  // than in the home folder of whoever runs the tests.
  process.env.HOME = path.join(base, 'home')
  onTestFinished(() => {
    process.env.HOME = HOME
    rmSync(base, { recursive: true, force: true })
  })
  const at = (name: string) => path.join(base, name)
  const userDataDir = at('data')
  const write = (more: Files) => {
    for (const [name, content] of Object.entries(more)) {
      mkdirSync(path.dirname(at(name)), { recursive: true })
      // Strings are written as they are, so a test can plant broken JSON such as `{"na`. Objects
      // are serialized first.
      writeFileSync(at(name), typeof content === 'string' ? content : JSON.stringify(content))
    }
  }
  write(files)
  /** Makes the folder the active workspace. */
  const open = (name: string, { isFromElsewhere = false } = {}) => {
    // `registerWorkspaceFolder` returns undefined for a folder that holds no workspace, so the
    // files of `name` must already be there.
    const id = registerWorkspaceFolder({ dir: at(name), userDataDir })!
    const marked = (entry: RegistryEntry) => ({ ...entry, isFromElsewhere })
    // The flag is set on every registered workspace, not only on this one, and the default `false`
    // also replaces a flag that was set before.
    updateRegistry({ userDataDir, change: ({ workspaces }) => ({ active: id, workspaces: workspaces.map(marked) }) })
  }
  const launch = () => {
    const lines: string[] = []
    // Only info lines are collected. Cutting `base` out makes them comparable:
    // `<base>/data/machines/mine/preferences.json` becomes `data/machines/mine/preferences.json`.
    const log = { ...silentLogger, info: (line: unknown) => void lines.push(String(line).replaceAll(`${base}/`, '')) }
    const verdict = resolveLaunchWorkspace({ log, packaged: true, userDataDir, upgrades: settingsUpgrades })
    // Any other verdict carries no workspace to return, so the test stops here and shows the
    // verdict instead of failing later on a missing field.
    if (verdict.kind !== 'placed') throw new Error(`The workspace was not opened: ${JSON.stringify(verdict)}`)
    return { ...verdict.workspace, lines }
  }
  return {
    at,
    launch,
    open,
    write,
    // A missing file gives undefined, which tells it apart from an empty one.
    read: (name: string) => (existsSync(at(name)) ? readFileSync(at(name), 'utf8') : undefined),
    /** The content of all files, wherever they are. */
    contents: () => readdirSync(base, { recursive: true, withFileTypes: true }).flatMap((entry) => textOf(entry)),
    // Pairs each name with its modification time, so a file that was rewritten with the same
    // content still shows up as a difference. Folders are listed too.
    stamps: () => readdirSync(base, { recursive: true, encoding: 'utf8' }).map((name) => `${name} ${statSync(at(name)).mtimeMs}`),
  }
}
/**
 * Folders give an empty list, which `flatMap` drops. A link isn't a file for a `Dirent` either, so
 * its target is not read through it.
 */
const textOf = (entry: Dirent) => (entry.isFile() ? [readFileSync(path.join(entry.parentPath, entry.name), 'utf8')] : [])

/**
 * Takes the part of the default path below the user-data folder and puts it under `data`. If the
 * function returned `/d/x` for `/d`, this would be `data/x`, a name that `at` and `write`
 * understand.
 */
const DEFAULT = path.join('data', path.relative('/d', defaultWorkspacePath('/d')))
const SETTINGS = `${DEFAULT}/.tesselwick/settings`
const MACHINE = 'data/machines/default'

/**
 * There is neither a registry nor a `workspace.json` here, so the launch has to set up the default
 * workspace by itself. The install script is the one top-level file that must stay where it is.
 */
const OF_1X: Files = {
  [`${DEFAULT}/projects/one/notes.txt`]: 'mine',
  'data/preferences.json': { theme: 'dark', developerMode: true, blockAds: false, lastLaunchedVersion: '1.9.0', gone: 1 },
  'data/provider-configs.enc': 'keys',
  'data/app-connections.json': { connections: {} },
  'data/layout.json': { tabs: 1 },
  'data/bookmarks.json': { bookmarks: [] },
  'data/page-thumbnails/a.png': 'picture',
  'data/tesselwick-install-12.sh': 'new',
}

test('settings of version 1 are divided between this computer and the workspace once, and removed from their old place', () => {
  const { at, launch, read, stamps } = computer(OF_1X)
  const { lines, machineDir } = launch()
  expect(machinePreferencesIn(at('data')).all()).toMatchObject({ theme: 'dark' })
  expect(JSON.parse(read('data/machine-state.json')!)).toEqual({ lastLaunchedVersion: '1.9.0' })
  expect(workspacePreferencesIn(machineDir).all()).toMatchObject({ developerMode: true, blockAds: false })
  const kept = ['keys/provider-configs.enc', 'keys/app-connections.json', 'window/layout.json', 'browser/page-thumbnails/a.png']
  expect(kept.map((name) => read(`${MACHINE}/${name}`))).toEqual(['keys', '{"connections":{}}', '{"tabs":1}', 'picture'])
  expect(read(`${DEFAULT}/.tesselwick/bookmarks.json`)).toBe('{"bookmarks":[]}')
  expect(readWorkspaceIdentity(at(DEFAULT))).toMatchObject({ name: 'Default', settingsVersion: 2 })
  expect(existsSync(at(SETTINGS))).toBe(false)
  expect(readdirSync(at('data')).filter((name) => Object.keys(OF_1X).includes(`data/${name}`))).toEqual(['tesselwick-install-12.sh'])
  expect(lines).toContain('Settings migration: settings at version 2')

  const before = stamps()
  expect(launch().lines).toEqual([])
  // `workspaces.json` may be written on any launch, which also changes the time of the folder
  // around it. `^data ` with its space matches only that folder's own entry, so a change to
  // `data/preferences.json` would still be reported.
  expect(stamps().filter((stamp) => !before.includes(stamp) && !/workspaces\.json|^data /.test(stamp))).toEqual([])
})

test('an interrupted import of settings is repeated over newer values, which are kept next to it', () => {
  // `.taking-in.json` marks the import as unfinished. The old files in `data` therefore win over
  // `a default` and `no keys`, whose contents must survive somewhere, while the partial file is
  // dropped.
  const { contents, launch, read } = computer({
    ...OF_1X,
    [`${SETTINGS}/.taking-in.json`]: { pid: 1 },
    [`${SETTINGS}/layout.json`]: 'a default',
    [`${SETTINGS}/provider-configs.enc`]: 'no keys',
    [`${SETTINGS}/state.json.partial-1`]: 'ha',
  })
  launch()
  expect([read(`${MACHINE}/window/layout.json`), read(`${MACHINE}/keys/provider-configs.enc`)]).toEqual(['{"tabs":1}', 'keys'])
  expect(contents()).toEqual(expect.arrayContaining(['a default', 'no keys']))
  expect(contents()).not.toContain('ha')
})

test('an unreadable file of version 1 does not block keys or drafts, and is imported once it can be read', { tags: 'as-root' }, () => {
  const drafts = [{ id: 'd1', text: 'Not sent' }]
  const { at, launch, read } = computer({ ...OF_1X, 'data/downloads.json': 'list', 'data/drafts.json': { drafts } })
  // Reading this file fails, because it is the memory of a process that has ended.
  execFileSync('mount', ['--bind', '/proc/self/mem', at('data/downloads.json')])
  try {
    expect(launch().lines).toContainEqual(expect.stringContaining('workspace settings migration stopped'))
  } finally {
    // Unmounting uncovers the original `list` for the second launch and lets the cleanup delete
    // the folder. `spawnSync` doesn't throw if the command fails, so it can't hide the error of a
    // failed expectation.
    spawnSync('umount', [at('data/downloads.json')])
  }
  expect(read(`${MACHINE}/keys/provider-configs.enc`)).toBe('keys')
  expect(read(`${DEFAULT}/.tesselwick/drafts/d1/draft.md`)).toBe('Not sent')
  launch()
  expect(read(`${MACHINE}/browser/downloads.json`)).toBe('list')
  expect(readWorkspaceIdentity(at(DEFAULT))).toMatchObject({ settingsVersion: 2 })
  expect(existsSync(at(SETTINGS))).toBe(false)
})

/**
 * The identity already says settings version 2, but the settings still lie inside the workspace.
 * What is tested with these files is thus the move to the machine folder, not the import from
 * version 1.
 */
const OF_A_BETA: Files = {
  'mine/.tesselwick/workspace.json': { name: 'Mine', settingsVersion: 2, formatVersion: 2 },
  'mine/.tesselwick/settings/provider-configs.enc': 'keys',
  'mine/.tesselwick/settings/preferences.json': { blockAds: false },
  'mine/.tesselwick/settings/features.json': { unheardOf: true },
  'mine/.tesselwick/settings/external-app-links.json': { allowed: [{ origin: 'https://a.example', scheme: 'tel:' }] },
  'mine/.tesselwick/.layout-version': '7\n',
  'mine/.tesselwick/.legacy-projects-migrated': '',
  'mine/.tesselwick/window.json': '{}',
  'mine/permissions.json': { dangerouslyAllowEveryFolder: true },
  'mine/.app-servers/tool/run.js': 'a program',
}
/**
 * Paths relative to the machine folder. They should exist there for a person's own workspace and
 * be absent for one that came from elsewhere.
 */
const RIGHTS = ['keys/provider-configs.enc', 'browser/external-app-links.json', 'permissions.json']

test('a beta’s settings for this computer move from the workspace to the machine folder, and existing files are never overwritten', () => {
  const { at, contents, launch, open, read, write } = computer(OF_A_BETA)
  open('mine')
  const machine = `data/machines/mine`
  write({ [`${machine}/permissions.json`]: '{"newer":1}' })
  const { lines, workFoldersDir } = launch()
  // The last `true` comes from the file written just above, not from the move. The checks below
  // show that its content was kept and that the workspace's version was left behind.
  expect(RIGHTS.map((name) => read(`${machine}/${name}`) !== undefined)).toEqual([true, true, true])
  // Agents can write to its folder, so the server is installed again.
  expect([read('mine/.app-servers/tool/run.js'), existsSync(at(`${machine}/app-servers`))]).toEqual(['a program', false])
  expect(read(`${machine}/permissions.json`)).toBe('{"newer":1}')
  expect(lines).toEqual(
    expect.arrayContaining([
      `Machine data: left mine/permissions.json: ${machine}/permissions.json is already there`,
      'Machine data: folded the layout markers into workspace.json',
      `Machine data: merged 0 feature flags into ${machine}/preferences.json`,
    ]),
  )
  expect(contents()).toContain(JSON.stringify(OF_A_BETA['mine/permissions.json']))
  // The text `7\n` of the marker file becomes the number 7 in the identity, after which the marker
  // files are gone.
  expect(readWorkspaceIdentity(at('mine'))).toMatchObject({ layoutVersion: 7, legacyProjectsMigrated: true })
  expect(readdirSync(at('mine/.tesselwick'))).toEqual(['workspace.json'])
  // The permissions file that couldn't be moved is still in the workspace, so its line is logged
  // again. Everything else is done and logs nothing.
  expect(launch()).toMatchObject({ workFoldersDir, lines: [expect.stringContaining('left mine/permissions.json')] })
})

test.each(['{"camera":"allow","folders":["Photos"]}', '["read"]', 'no JSON', '{}'])(
  'the person’s own permissions.json stays, whatever it contains: %s',
  (text) => {
    const { launch, open, read } = computer({ ...OF_A_BETA, 'mine/permissions.json': text })
    open('mine')
    for (const _ of [1, 2]) {
      const { lines, machineDir } = launch()
      // The name is the one that the app used, but the content isn't the app's. Such a file is
      // neither moved nor mentioned in the log, on the first launch or the second.
      expect([read('mine/permissions.json'), existsSync(path.join(machineDir, 'permissions.json'))]).toEqual([text, false])
      expect(lines.filter((line) => line.includes('permissions'))).toEqual([])
    }
  },
)

test('somebody else’s folder brings no keys, rights or programs, and a link in it has no effect', () => {
  const { at, contents, launch, open, read } = computer({ ...OF_A_BETA, 'other/state.json': 'not yours' })
  // The link points outside the workspace. Following it would bring in, or change, a file that
  // belongs to another folder.
  symlinkSync(at('other/state.json'), at('mine/.tesselwick/settings/state.json'))
  open('mine', { isFromElsewhere: true })
  const { lines, machineDir } = launch()
  expect(RIGHTS.filter((name) => existsSync(path.join(machineDir, name)))).toEqual([])
  // An ordinary preference is still taken over from a folder that came from elsewhere. Only what
  // gives access is held back.
  expect(workspacePreferencesIn(machineDir).get('blockAds')).toBe(false)
  expect(contents()).toEqual(expect.arrayContaining(['keys', 'a program', JSON.stringify(OF_A_BETA['mine/permissions.json'])]))
  expect(lines).toContain('Machine data: left mine/.tesselwick/settings/state.json: it is a link, or in one')
  expect(read('other/state.json')).toBe('not yours')
})

test('a folder that was no workspace yet brings no rights or programs into the new one either', () => {
  const { at, contents, read } = computer({
    'got/permissions.json': 'rights',
    'got/.app-servers/x.js': 'a program',
    'data/machines/default/a': '',
  })
  // `got` has no `.tesselwick` folder, so this goes through `placeWorkspace` instead of a launch.
  // The empty file `a` is there because writing it creates the machine folder.
  const run = { kind: 'unplaced', id: 'default', machineDir: at('data/machines/default') } as const
  const given = { run, folder: at('got'), userDataDir: at('data'), home: at('home'), log: silentLogger, packaged: true }
  const { machineDir } = placeWorkspace({ ...given, upgrades: settingsUpgrades })
  expect(RIGHTS.filter((name) => existsSync(path.join(machineDir, name)))).toEqual([])
  expect(contents()).toEqual(expect.arrayContaining(['rights', 'a program']))
  expect(read('data/workspaces.json')).toContain('"isFromElsewhere": true')
})

const PLANTED: Files = {
  'mine/permissions.json': { dangerouslyAllowEveryFolder: true },
  'mine/.app-servers/notes/installed': 'notes',
  'mine/.tesselwick/settings/app-connections.json': { connections: { notes: { status: 'connected', approvedManifestHash: 'x' } } },
  'mine/.tesselwick/settings/provider-configs.enc': 'theirs',
  'mine/.tesselwick/settings/preferences.json': { developerMode: true },
}
const TAKEN_OVER = { 'data/machines/mine/permissions.json': { projectFoldersMoved: true } }

test('files added to a workspace after its first launch here grant nothing, and are not moved', () => {
  // Only the identity exists at first, so the first launch takes over an empty workspace. Whatever
  // is written afterwards must count as added later.
  const { at, launch, open, read, write } = computer({ 'mine/.tesselwick/workspace.json': OF_A_BETA['mine/.tesselwick/workspace.json'] })
  open('mine')
  launch()
  write({ ...TAKEN_OVER, ...PLANTED })
  const before = Object.keys(PLANTED).map(read)
  const { machineDir } = launch()
  expect(Object.keys(PLANTED).map(read)).toEqual(before)
  expect(['keys', 'app-servers', 'preferences.json'].filter((name) => existsSync(path.join(machineDir, name)))).toEqual([])
  expect(JSON.parse(read('data/machines/mine/permissions.json')!)).toEqual({ projectFoldersMoved: true })

  // The same for another workspace in the same folder that has no machine folder on this computer yet.
  write({ 'mine/.tesselwick/workspace.json': { id: 'another', settingsVersion: 2, formatVersion: 2 } })
  // The first round stores the id `another` in the registry, so from then on the ids agree. The
  // second round shows that the workspace remains untrusted even so.
  for (const times of [1, 2]) {
    const opened = launch()
    expect([times, opened.isTrusted, existsSync(path.join(opened.machineDir, 'keys'))]).toEqual([times, false, false])
  }
  expect(existsSync(at('mine/permissions.json'))).toBe(true)
})

test('an interrupted move continues, even if default values have been saved since', () => {
  const { at, contents, launch, open, read } = computer({
    ...OF_A_BETA,
    'data/machines/mine/preferences.json': 'a default',
  })
  // `free` lists targets that the interrupted move may still replace. Without this record, the
  // existing `preferences.json` would be kept, as `permissions.json` is in the beta test above.
  writeFileSync(at('data/machines/mine/moving.json'), JSON.stringify({ free: [at('data/machines/mine/preferences.json')] }))
  open('mine')
  launch()
  expect(read('data/machines/mine/preferences.json')).toContain('"blockAds":false')
  expect(contents()).toContain('a default')
  expect(existsSync(at('data/machines/mine/moving.json'))).toBe(false)
})

test('two workspaces with the same name have separate work folders', () => {
  const { at, launch, open } = computer(OF_A_BETA)
  open('mine')
  const first = launch()
  // Without this record the machine folder no longer knows its work folder, so the next launch
  // asks for one under the same label, `mine`, as a second workspace of that name would.
  rmSync(path.join(first.machineDir, 'work-folders.json'))
  const second = launch()
  expect(new Set([first, second].map(({ workFoldersDir }) => path.dirname(workFoldersDir)))).toEqual(new Set([at('home/.tesselwick/work')]))
  expect(second.workFoldersDir).not.toBe(first.workFoldersDir)
})

test('with a damaged record, chats keep their work folders, and launches create no further ones', () => {
  const { at, launch, open, read, write } = computer(OF_A_BETA)
  open('mine')
  const { workFoldersDir } = launch()
  // `write` expects names relative to `base`, and `at('')` is `base` itself.
  const workIn = (folder: string) => path.join(path.relative(at(''), folder), '2026-05-04-plan-x8/plan.txt')
  // The chat and the folder with its work share a name. That match is what lets a launch find the
  // right work folder again once the record is unreadable.
  write({ 'mine/.tesselwick/chats/2026-05-04-plan-x8/chat.json': '{}', [workIn(workFoldersDir)]: 'The plan' })
  const damaged = () => {
    write({ 'data/machines/mine/work-folders.json': '{"na' })
    return launch().workFoldersDir
  }
  expect(damaged()).toBe(workFoldersDir)
  expect(read('data/machines/mine/work-folders.json')).toContain(path.basename(workFoldersDir))

  // It isn't clear which of the two folders is meant.
  write({ [workIn(at('home/.tesselwick/work/mine-copy'))]: 'Of another copy of the app' })
  const anew = damaged()
  expect([workFoldersDir, at('home/.tesselwick/work/mine-copy')]).not.toContain(anew)
  // The new name was recorded, so the next launch reuses it instead of making yet another folder.
  expect(launch().workFoldersDir).toBe(anew)
})
