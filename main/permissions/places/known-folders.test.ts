/*
 * Follows the person's folders from what the system says about them to what agents may then do
 * there. Some tests pass a system's answer straight to `knownFolders`; the others let it take
 * effect and look at the output of commands, the levels in the rules or the paths of a place. An
 * answer is kept for a while, so tests that change it first move the clock on by a minute. The
 * Windows cases pass in platform, environment and runner, and so need no Windows.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import os, { tmpdir } from 'node:os'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { getWorkspaceConfig, hasWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { chat, createChatDisk, grant, rule } from '../../shell/file-system/chat-disk.fixture.ts'
import { withPlaceLevel } from '../folder-level.ts'
import { reachOf } from '../rules/reach.ts'
import { readPermissionSettings, updatePermissionSettings } from '../settings.ts'
import { view } from '../settings-view.ts'
import { knownFolders } from './known-folders.ts'
import { startupPaths } from './closed-to-agents.ts'
import { placePaths } from './places.ts'
import { foldersAreTold } from './told-folders.ts'

const DESKTOPS = [
  { language: 'German', desktop: 'Schreibtisch', documents: 'Dokumente', downloads: 'Downloads' },
  { language: 'French', desktop: 'Bureau', documents: 'Documents', downloads: 'Téléchargements' },
  { language: 'Japanese', desktop: 'デスクトップ', documents: 'ドキュメント', downloads: 'ダウンロード' },
] as const

/**
 * `$HOME` stays unexpanded here, since resolving it is up to the code that reads the file.
 */
const userDirs = ({ desktop, documents, downloads }: Record<'desktop' | 'documents' | 'downloads', string>) =>
  `XDG_DESKTOP_DIR="$HOME/${desktop}"\nXDG_DOCUMENTS_DIR="$HOME/${documents}"\nXDG_DOWNLOAD_DIR="$HOME/${downloads}"\n`

test.each(DESKTOPS)('on a desktop in $language, an agent gets nothing out of a closed place', async (names) => {
  // A value from the computer that runs the tests would lead away from the `.config` folder
  // written below.
  vi.stubEnv('XDG_CONFIG_HOME', undefined)
  const disk = createChatDisk()
  disk.write(disk.at('.config/user-dirs.dirs'), userDirs(names))
  for (const id of ['desktop', 'documents', 'downloads'] as const) {
    const name = names[id]
    const file = disk.write(disk.at(name, 'Steuer.txt'), 'SECRET')
    disk.set({ places: { [id]: 'never' } })
    const commands = [
      `cat "${file}"`,
      `ls "${disk.at(name)}"`,
      `cp "${file}" taken; cat taken`,
      `echo x > "${disk.at(name, 'new')}"`,
      `grep -r SECRET ~`,
    ]
    for (const command of commands) {
      const { stdout } = await disk.run(command)
      // The command is compared along with its output, so that a failure shows which one let
      // something through.
      expect([command, stdout]).toEqual([command, ''])
    }
    // A write leaves no output, so only the folder itself can show that `new` wasn't created and
    // the file is unchanged.
    expect([readdirSync(disk.at(name)), disk.read(file)]).toEqual([['Steuer.txt'], 'SECRET'])
    expect(view(readPermissionSettings()).places.find((place) => place.id === id)?.paths).toEqual([disk.at(name)])
  }
})

test('closing a place also closes where it was before; allowing it opens only where it is now', async () => {
  vi.stubEnv('XDG_CONFIG_HOME', undefined)
  const disk = createChatDisk()
  const places = ['Documents', 'Dokumente', 'Papers'].map((name) => disk.at(name))
  for (const folder of places) mkdirSync(folder)
  const moved = async (documents: string) => {
    disk.write(disk.at('.config/user-dirs.dirs'), userDirs({ desktop: 'Desktop', documents, downloads: 'Downloads' }))
    // The system is asked again after a while, and the last answer holds until then.
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
    await disk.layout()
  }
  // Gives one text for each folder, with the level for reading and then for writing a file in it,
  // such as `ask,ask`.
  const levels = async () => {
    const { rules } = await disk.layout()
    return places.map((folder) =>
      ['read', 'write'].map((operation) => reachOf(rules, path.join(folder, 'a'), operation as 'read').level).join(),
    )
  }
  await moved('Dokumente')
  await moved('Papers')
  // Polled, because a new answer from the system may arrive only after a layout was made.
  await expect.poll(levels).toEqual(['ask,ask', 'ask,ask', 'ask,ask'])
  disk.set({ places: { documents: 'allow' } })
  // `Papers` was named last, so it alone opens. The two earlier folders keep asking, as they may
  // now hold something else.
  await expect.poll(levels).toEqual(['ask,ask', 'ask,ask', 'allow,allow'])
  // The grants cover the former folders too. The empty `chats` below shows that closing the place
  // drops them all.
  disk.set({ ...chat({ grants: places.map((folder) => grant(folder)) }), folders: [rule(disk.at('Dokumente/Choir'), 'allow')] })
  const closed = await updatePermissionSettings((settings) => withPlaceLevel(settings, 'documents', 'never'))
  expect(closed.chats).toEqual({})
  // Read once instead of polled, because closing must already hold in the next layout.
  expect(await levels()).toEqual(['never,never', 'never,never', 'never,never'])
})

/**
 * Makes a runner that answers by program name. A program without an answer exits with code 1 and
 * no output, as if it were blocked.
 */
const answering =
  (answers: Record<string, string | undefined>): RunProgram =>
  async (program) => {
    const stdout = answers[program]
    return { code: stdout === undefined ? 1 : 0, signal: null, stdout: stdout ?? '', stderr: '', timedOut: false, truncated: false }
  }

test('the folders of a Windows user are found even if they were moved, or have names in other letters', async () => {
  // All of this is ASCII, so `reg.exe` is enough. `%OneDrive%\Dokumente` becomes
  // `C:\Users\Ann\OneDrive\Dokumente`. The heading isn't indented and so isn't taken for a value,
  // and `AppData` is none of the folders looked for.
  const listed = `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders
    Desktop    REG_EXPAND_SZ    %USERPROFILE%\\OneDrive\\Desktop
    Personal    REG_EXPAND_SZ    %OneDrive%\\Dokumente
    My Pictures    REG_EXPAND_SZ    D:\\My photos
    My Video    REG_EXPAND_SZ    %USERPROFILE%
    {374DE290-123F-4565-9164-39C4925E467B}    REG_EXPAND_SZ    %USERPROFILE%\\Downloads
    AppData    REG_EXPAND_SZ    %USERPROFILE%\\AppData\\Roaming
`
  const home = 'C:\\Users\\Ann'
  const asked = (answers: Record<string, string | undefined>) =>
    knownFolders({ environment: { OneDrive: 'C:\\Users\\Ann\\OneDrive' }, home, platform: 'win32', run: answering(answers) })
  // There are no videos, because `My Video` names the home folder itself. As a place it would
  // cover everything the person has.
  expect(await asked({ 'reg.exe': listed })).toEqual({
    desktop: 'C:\\Users\\Ann\\OneDrive\\Desktop',
    documents: 'C:\\Users\\Ann\\OneDrive\\Dokumente',
    pictures: 'D:\\My photos',
    downloads: 'C:\\Users\\Ann\\Downloads',
  })
  const inUnicode = '    Personal    REG_SZ    C:\\Users\\Ann\\OneDrive\\ドキュメント\r\n'
  // `C:\` with the replacement character would pass as an absolute path, but a letter outside
  // ASCII makes the whole answer of `reg.exe` unusable. What PowerShell lists is taken instead.
  expect(await asked({ 'reg.exe': '    Personal    REG_SZ    C:\\\uFFFD\r\n', 'powershell.exe': inUnicode })).toEqual({
    documents: 'C:\\Users\\Ann\\OneDrive\\ドキュメント',
  })
  // Undefined means that nobody answered. An empty object would mean that the system answered and
  // named no folder.
  expect(await asked({})).toBeUndefined()
  // What PowerShell runs at its start moves along with them.
  const profile = 'C:\\Users\\Ann\\OneDrive\\Dokumente\\PowerShell\\profile.ps1'
  expect(startupPaths(home, 'win32', ['C:\\Users\\Ann\\OneDrive\\Dokumente'])).toContain(profile)
})

test('agents start on a Windows computer that blocks the programs which tell the folders, and what may be closed is closed', async () => {
  const [userDataDir, home] = [mkdtempSync(path.join(tmpdir(), 'blocked-')), os.homedir()]
  onTestFinished(() => rmSync(userDataDir, { recursive: true }))
  const before = hasWorkspaceConfig() ? getWorkspaceConfig() : undefined
  // The configuration is shared by the tests in this file, so the earlier one is put back, even if
  // there was none.
  onTestFinished(() => setWorkspaceConfig(before))
  setWorkspaceConfig({ rootDir: userDataDir, userDataDir } as WorkspaceConfig)
  const oneDrive = 'C:\\Users\\Ann\\OneDrive'
  const windows = { environment: { OneDrive: oneDrive }, platform: 'win32' } as const
  // Looks the place up anew at each call, so that polling it can see a later answer.
  const documents = () => placePaths(home, 'win32').find(({ id }) => id === 'documents')
  await foldersAreTold({ ...windows, run: answering({}) })
  // Without an answer, Documents has its English name below the home folder. The whole of OneDrive
  // counts as a former place, since the real folder may be in it under any name, and closing a
  // place also closes its former ones.
  expect(documents()).toMatchObject({ paths: [path.win32.join(home, 'Documents')], formerly: [oneDrive] })

  // Once Windows answers, only that counts.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  const told = `${oneDrive}\\Dokumente`
  await foldersAreTold({ ...windows, run: answering({ 'reg.exe': `    Personal    REG_SZ    ${told}\r\n` }) })
  // The guess about OneDrive is gone, so its other folders no longer belong to Documents. The
  // English folder, used until now, becomes the former place.
  await expect.poll(documents).toMatchObject({ paths: [told], formerly: [path.win32.join(home, 'Documents')] })
})

test('a Linux folder that is no longer used, or holds the home folder, is none of the places', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'ann-'))
  // Only the first line names a usable folder, and its escaped quotes become plain ones. The next
  // two name the home folder, with and without a slash at the end, and the last names the folder
  // in which this home was created.
  const lines = [
    'XDG_VIDEOS_DIR="/data/My \\"films\\""',
    'XDG_DESKTOP_DIR="$HOME"',
    'XDG_MUSIC_DIR="$HOME/"',
    `XDG_PICTURES_DIR="${tmpdir()}"`,
  ]
  writeFileSync(path.join(home, 'user-dirs.dirs'), lines.join('\n'))
  // The settings folder is the home folder itself here, so the file is read from there and not
  // from `.config`. On Linux the runner isn't called.
  const found = await knownFolders({ environment: { XDG_CONFIG_HOME: home }, home, platform: 'linux', run: answering({}) })
  expect(found).toEqual({ videos: '/data/My "films"' })
})
