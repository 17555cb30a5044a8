/*
 * Tests the life of a LibreOffice install: download, check, unpacking, first start, reuse and
 * removal, and the search for a copy that the person already has. The downloads come from a
 * loopback archive with a scripted program, and the macOS and Windows searches get made-up folders
 * and registry answers, so they run on other systems too. The remaining tests cover the profile
 * that a run gets and the locale for file names. The first test is one sequence on a single disk,
 * and its later steps build on what the earlier ones left.
 */
import { withAllLetters } from '@tesselwick/shared/processes/all-letters.ts'
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { withMachineLock } from '../machine-lock.ts'
import { ensureOffice } from './ensure-office.ts'
import { downloadedOffice, installOffice } from './install.ts'
import { servedRelease, writeScriptedOffice } from './office.fixture.ts'
import { findOwnOffice, macOwnOffice, windowsOwnOffice } from './own-office.ts'
import { linkSoffice, sofficeWrapper } from './path-wrapper.ts'
import { freshProfile, PROFILE_SETTINGS, profileKeepsSettings } from './profile.ts'
import type { Progress } from '../releases/install-release.ts'
import type { Release } from '../releases/release.ts'
import { atLeastLine, lockFile, officeRoot } from './release.ts'
import { officeStorage, removeOffice } from './storage.ts'

const ensureFrom = (release: Release, progress?: Progress, freeBytes?: () => Promise<number>) =>
  ensureOffice(progress, {
    install: (tell) => installOffice(tell, { release, freeBytes }),
    // With no own LibreOffice to find, the result depends on the download alone, whatever is
    // installed on the computer.
    ownOffice: async () => undefined,
    release,
  })

test('the required LibreOffice is downloaded once for all callers, checked before it is unpacked, and complete or missing', async () => {
  const disk = createChatDisk()
  const { artifact, asked, release } = await servedRelease(path.join(disk.root, 'archive'), '25.8.1')
  const wrong = { ...release, artifacts: { [`${process.platform}-${process.arch}`]: { ...artifact, sha256: 'f00' } } }
  // The four attempts run one after another on the same disk: a wrong hash, an unreachable server,
  // a broken connection and too little free space. Each has to fail with its own reason, and a
  // leftover of one would be seen by the check of the folder below.
  const reasons = [
    await ensureFrom(wrong),
    await ensureFrom({ ...release, archive: 'http://127.0.0.1:1' }),
    await ensureFrom({ ...release, archive: `${release.archive}/cut-off` }),
    await ensureFrom(release, undefined, async () => artifact.bytes * 2),
  ]
  expect(reasons).toEqual([
    { reason: `the download's SHA-256 is ${artifact.sha256}, not the pinned f00` },
    { reason: expect.stringMatching(/^could not reach 127\.0\.0\.1:1 \(/) },
    { reason: expect.stringMatching(/^the download was cut off \(/) },
    { reason: expect.stringMatching(/^it needs \d+ MB of free disk space/) },
  ])
  // The lock file is the only thing that failed installs may leave.
  expect(readdirSync(officeRoot())).toEqual([path.basename(lockFile())])

  // Some of the failed attempts reached the server, so the count starts again here.
  asked.length = 0
  // `spawnSync` returns after the process has ended, so this is the number of a process that no
  // longer runs.
  const dead = spawnSync('true').pid
  // Leftovers of an interrupted download and build, an older version, and a folder for the wanted
  // version without an install record. The last one must not pass for an install.
  for (const name of [`.download-${dead}-x`, `.25.2.1.building-${dead}-x`, '25.2.1', '25.8.1'])
    disk.write(path.join(officeRoot(), name, 'left'), '')
  const lines: string[] = []
  const later = vi.fn<(line: string) => void>()
  // Both calls start before either is done. The second has to wait for the first and share its
  // result, without a download or progress lines of its own.
  const [first, second] = await Promise.all([ensureFrom(release, (line) => lines.push(line)), ensureFrom(release, later)])
  expect(first).toMatchObject({ source: 'downloaded', version: '25.8.1' })
  expect([second, later.mock.calls, asked]).toEqual([first, [], ['/25.8.1/office.tar.gz']])
  // How many percentage lines appear depends on the size of the chunks, so they are left out.
  expect(lines.filter((line) => !line.includes('%'))).toEqual([
    'Downloading LibreOffice 25.8.1 (0 MB), once for this computer…',
    'Unpacking…',
    expect.stringMatching(/^Installed LibreOffice 25\.8\.1 in \d+s\.$/),
  ])
  expect(readdirSync(officeRoot()).toSorted()).toEqual(['25.8.1', path.basename(lockFile())])
  // The first start changed a setting and left temporary files.
  const template = path.join(officeRoot(), '25.8.1/profile')
  // The scripted start turns a 0 into a 1 in the settings and creates `user/temp`. The install has
  // to restore the first and delete the second, because later runs copy this template.
  expect([profileKeepsSettings(template), readdirSync(path.join(template, 'user'))]).toEqual([true, ['registrymodifications.xcu']])

  expect(await officeStorage()).toMatchObject({ path: officeRoot(), version: '25.8.1', bytes: expect.any(Number) })
  // While the lock is held, a removal is refused instead of deleting a build that may be in
  // progress.
  expect(await withMachineLock(lockFile(), removeOffice)).toEqual({ reason: 'installing' })
  // The elements are evaluated in order: installed, then removed without a reason to refuse, then
  // gone.
  expect([downloadedOffice(release), await removeOffice(), downloadedOffice(release)]).toEqual([first, undefined, undefined])
  expect(await officeStorage()).toBeUndefined()
})

test('the person’s own LibreOffice is found behind the app’s wrapper, and only used from the required release on', async () => {
  const disk = createChatDisk()
  const bin = disk.at('.config/Tesselwick/runtime/bin')
  const soffice = writeScriptedOffice(disk.at('programs'), '25.8.0')
  // The wrapper's folder comes first, so from the second round on the search meets the wrapper
  // before the real program. The entry `relative` has no absolute path and must not disturb the
  // search.
  vi.stubEnv('PATH', [bin, 'relative', disk.at('programs'), process.env['PATH']].join(path.delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  // The first round ends by writing the wrapper. The second must still return the program behind
  // it, or the wrapper would end up starting itself.
  for (const _ of ['before the wrapper', 'with it']) {
    const own = await findOwnOffice('25.8.1')
    // 25.8.0 is accepted for 25.8.1, because only the first two numbers have to reach the required
    // release.
    expect(own).toMatchObject({ soffice, source: 'own', version: '25.8.0' })
    if (own) linkSoffice(own)
    // With this file, LibreOffice recognises the profile as its own and starts only once, not twice.
    expect(disk.read(path.join(own?.profileTemplate ?? '', 'user/extensions/buildid'))).toBe('40(Build:2)')
  }
  expect(await findOwnOffice('26.2.1')).toBeUndefined()

  // A script that starts LibreOffice by name gets its own profile, which is deleted afterwards.
  const input = disk.write(disk.at('a.txt'), 'x')
  const temporary = disk.at('tmp')
  mkdirSync(temporary)
  // The name is looked up in the changed PATH, so this starts the wrapper and not the program
  // directly.
  const run = spawnSync('soffice', ['--convert-to', 'pdf', '--outdir', disk.home, input], {
    encoding: 'utf8',
    env: { ...process.env, TMPDIR: temporary },
  })
  expect([run.status, run.stdout, readdirSync(temporary)]).toEqual([0, `convert ${input}\n`, []])
  // The scripted program counts the lines with `fuse` in its profile; a match with the number of
  // settings means that the wrapper's profile has them all.
  expect(disk.read(disk.at('settings'))).toBe(`${PROFILE_SETTINGS.length}\n`)
})

test('an installed LibreOffice is found in different ways on macOS and Windows', async () => {
  const disk = createChatDisk()
  const plist = '<dict><key>CFBundleShortVersionString</key>\n\t<string>25.8.2.1</string></dict>'
  disk.write(disk.at('two/LibreOffice.app/Contents/Info.plist'), plist)
  disk.write(disk.at('one/LibreOffice.app/Contents/Info.plist'), plist)
  const soffice = disk.write(disk.at('two/LibreOffice.app/Contents/MacOS/soffice'), '')
  // The folder `none` doesn't exist and `one` has an Info.plist but no program, so both are passed
  // over.
  expect(macOwnOffice([disk.at('none'), disk.at('one'), disk.at('two')])).toEqual({ soffice, version: '25.8.2.1' })

  const root = 'HKEY_LOCAL_MACHINE\\SOFTWARE\\LibreOffice'
  // Answers a query with `/ve` with the program folder, and any other query with the given
  // subkeys.
  const registry = (subkeys: string) => async (_: string, args: string[]) => ({
    code: 0,
    signal: null,
    stderr: '',
    stdout: args.includes('/ve') ? `${root}\r\n    (Default)    REG_SZ    C:\\Program Files\\LibreOffice\\program\r\n\r\n` : subkeys,
    timedOut: false,
    truncated: false,
  })
  // The newest is neither first nor last. Compared as text, 7.6 would come after 25.8, so the
  // versions have to be compared as numbers.
  const lines = `${root}\\LibreOffice\\7.6\r\n${root}\\LibreOffice\\25.8\r\n${root}\\LibreOffice\\25.2\r\n`
  expect(await windowsOwnOffice(registry(lines), () => true)).toEqual({
    soffice: 'C:\\Program Files\\LibreOffice\\program\\soffice.exe',
    version: '25.8',
  })
  expect(await windowsOwnOffice(registry(''), () => true)).toBeUndefined()
  // 25.8 passes without a third number, and 25.2.9 fails because 2 is below 8. A version without a
  // second number, or without numbers, is refused.
  expect(['25.8', '26.2.1', '25.2.9', '7.6', '25', 'x.y'].map((version) => atLeastLine(version, '25.8.1'))).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ])
  const wrapper = sofficeWrapper({ soffice: 'C:\\100%\\soffice.exe', profileTemplate: 'C:\\100%\\profile' }, 'win32')
  // In a batch file a single percent sign marks a variable, so each one in a path has to be
  // doubled.
  expect([wrapper.name, wrapper.text.match(/100%+/g)]).toEqual(['soffice.cmd', ['100%%', '100%%']])
})

test('a run without its template still has the settings, and leaves nothing behind', async () => {
  const disk = createChatDisk()
  // The template folder `gone` was never created, so the settings have to be written anew.
  const profile = await freshProfile(disk.at('gone'), disk.home)
  expect(profileKeepsSettings(profile.folder)).toBe(true)
  const registry = path.join(profile.folder, 'user/registrymodifications.xcu')
  // The check has to accept a settings file in which the entries carry a further attribute.
  writeFileSync(registry, disk.read(registry).replaceAll('oor:op="fuse"', 'oor:op="fuse" oor:finalized="true"'))
  expect(profileKeepsSettings(profile.folder)).toBe(true)
  rmSync(registry)
  expect(profileKeepsSettings(profile.folder)).toBe(false)
  await profile.remove()
  // A second removal must not reject, although the folder is already gone.
  await profile.remove()
  expect(existsSync(profile.folder)).toBe(false)
})

test('files with any name can be converted, whatever the person’s locale', async () => {
  // LC_ALL outranks the other locale variables, so setting it alone is enough. If it already names
  // UTF-8, nothing is added.
  expect(withAllLetters({ LC_ALL: 'C' }, 'linux')).toEqual({ LC_ALL: 'C.UTF-8' })
  expect(withAllLetters({ LC_ALL: 'C.UTF-8' }, 'linux')).toEqual({})
})
