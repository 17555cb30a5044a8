/*
 * Runs the folder icon code on real temporary folders with a fake program runner, so files are
 * really written while no system program starts. `homeOn` builds one such system and returns the
 * folder, the log of calls and the factory `start`. Each call of `start` makes a function that
 * remembers no attempts, as after a restart of the app. The tests compare the log and the folder's
 * contents for Windows, macOS and Linux, then check which folders qualify and how attempts are
 * shared.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Script } from 'node:vm'
import type { RunOptions, RunOutcome } from '@tesselwick/shared/program-runner.ts'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { createOutputFolderIcon } from './output-folder-icon.ts'

type Call = { program: string; args: string[]; options: RunOptions }

/** A home folder with the app's folder in it, on a system whose programs return recorded answers. */
function homeOn(platform: NodeJS.Platform, answer: (call: Call) => Partial<RunOutcome> = () => ({}), desktop?: string) {
  const home = mkdtempSync(path.join(tmpdir(), 'icon-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  // The code under test compares whole paths, so the folder must lie directly in the home folder
  // under the app's name.
  const folder = path.join(home, 'Tesselwick')
  mkdirSync(folder)
  const calls: Call[] = []
  const start = () =>
    createOutputFolderIcon({
      platform,
      home,
      environment: { XDG_CURRENT_DESKTOP: desktop },
      async run(program, args, options) {
        const call = { program, args, options }
        calls.push(call)
        // The answer is spread last, so it overrides a successful outcome without output: `{ code:
        // 1 }` is enough to describe a failure.
        return { code: 0, signal: null, stdout: '', stderr: '', timedOut: false, truncated: false, ...answer(call) }
      },
    })
  const at = (name: string) => path.join(folder, name)
  return { at, calls, folder, home, start }
}
const commands = (calls: Call[]) => calls.map(({ args, program }) => [program, ...args])

test('on Windows the folder gets its icon, and the next start only marks the folder again', async () => {
  const { at, calls, folder, start } = homeOn('win32')
  await start()(folder)
  expect(readFileSync(at('desktop.ini'), 'utf8')).toBe('[.ShellClassInfo]\r\nIconResource=.tesselwick-folder.ico,0\r\n')
  const icon = readFileSync(at('.tesselwick-folder.ico'))
  // The header stores the picture's offset at byte 18 and its length at byte 14. Cutting from the
  // offset to the end must give exactly that length, so missing or surplus bytes would show.
  const picture = icon.subarray(icon.readUInt32LE(18))
  expect(picture).toHaveLength(icon.readUInt32LE(14))
  expect(await sharp(picture).metadata()).toMatchObject({ width: 256, height: 256, isPalette: false, hasAlpha: true })

  // Both starts expect these four calls. On the second, both files are found with the app's own
  // bytes, so nothing is written, but the marking still runs.
  const marked = [
    ['attrib.exe', '+h', at('.tesselwick-folder.ico')],
    ['attrib.exe', '+h', '+s', at('desktop.ini')],
    ['attrib.exe', '+r', folder],
    ['powershell.exe', '-NoProfile', '-NonInteractive', '-Command', '-'],
  ]
  expect(commands(calls)).toEqual(marked)
  expect(calls[3].options.input).toContain(`'${Buffer.from(folder).toString('base64')}'`)
  // Emptied in place, because the fake runner keeps pushing to this same array.
  calls.length = 0
  await start()(folder)
  expect(commands(calls)).toEqual(marked)
})

// A foreign `desktop.ini` ends the work before the icon is written, and a foreign icon ends it
// before `desktop.ini` is. Either way one file remains and no program runs.
test.each(['desktop.ini', '.tesselwick-folder.ico'])('on Windows, a folder with its own %s keeps its look', async (name) => {
  const { at, calls, folder, start } = homeOn('win32')
  writeFileSync(at(name), 'mine')
  await start()(folder)
  expect([readdirSync(folder), readFileSync(at(name), 'utf8'), calls]).toEqual([[name], 'mine', []])
})

/**
 * Eight zero bytes put the flags at offset 8. There `04 00` reads as 0x0400, the custom icon bit,
 * while `00 10` reads as 0x0010 and lacks it. The spaces and line breaks must be stripped before
 * decoding.
 */
const FLAGS = (flags: string) => ({ stdout: `00 00 00 00 00 00 00 00 ${flags} 00 00 00 00 00 00\n00 00\n` })
test.each([
  ['has no facts about', { code: 1, stderr: 'xattr: Tesselwick: No such xattr: com.apple.FinderInfo' }, true],
  ['knows as plain', FLAGS('00 10'), true],
  ['knows with an icon', FLAGS('04 00'), false],
  ['tells nothing about', { code: 1, stderr: 'xattr: [Errno 1] Operation not permitted' }, false],
  ['says nothing in time about', { code: null, timedOut: true }, false],
])('on a Mac, a folder that the Finder %s', async (_, told, isSet) => {
  const { calls, folder, start } = homeOn('darwin', ({ program }) => (program.endsWith('xattr') ? told : {}))
  await start()(folder)
  // The first call is the `xattr` query, so what follows it can only be the script that sets the
  // icon.
  const scripts = calls.slice(1).map(({ args }) => args)
  expect(scripts).toHaveLength(isSet ? 1 : 0)
  for (const [, , , script, given, picture] of scripts) {
    // This compiles the script without running it, since `ObjC` and `$` don't exist in Node.
    expect(() => new Script(script)).not.toThrow()
    expect([given, (await sharp(Buffer.from(picture, 'base64')).metadata()).width]).toEqual([folder, 256])
  }
})

test('each Linux desktop is told in its own way', async () => {
  const gnome = homeOn('linux', undefined, 'ubuntu:GNOME')
  await gnome.start()(gnome.folder)
  const icon = gnome.at('.tesselwick-folder.png')
  expect(commands(gnome.calls).at(-1)).toEqual(['gio', 'set', '-t', 'string', gnome.folder, 'metadata::custom-icon', `file://${icon}`])
  expect((await sharp(icon).metadata()).width).toBe(256)

  const kde = homeOn('linux', undefined, 'KDE')
  await kde.start()(kde.folder)
  expect(readdirSync(kde.folder).toSorted()).toEqual(['.directory', '.tesselwick-folder.png'])

  const facts = { stdout: 'attributes:\n  metadata::custom-icon: file:///mine.png\n' }
  // The folder stays empty for four reasons: it has an icon already, the setting can't be stored
  // and the new picture is removed, `gio` is missing, or no desktop is named.
  const others = [
    homeOn('linux', () => facts, 'GNOME'),
    homeOn('linux', ({ args }) => ({ code: args[0] === 'set' ? 1 : 0 }), 'XFCE'),
    homeOn('linux', () => ({ code: null, notFound: true }), 'LXQt'),
    homeOn('linux'),
  ]
  for (const { folder, start } of others) {
    await start()(folder)
    expect(readdirSync(folder)).toEqual([])
  }
})

test('only the folder that the app named gets an icon, once, and again after a failure', async () => {
  let code = 1
  const { calls, folder, home, start } = homeOn('win32', () => ({ code }))
  const ensure = start()
  mkdirSync(path.join(home, 'Documents'))
  symlinkSync(folder, path.join(home, 'Documents/Tesselwick'))
  // The first two paths fail the comparison of names. The link in Documents passes it, but `lstat`
  // looks at the link itself, which is no directory.
  for (const other of [home, path.join(home, 'Work'), path.join(home, 'Documents/Tesselwick')]) await ensure(other)
  expect([calls, existsSync(path.join(folder, 'desktop.ini'))]).toEqual([[], false])

  // The second call finds the first one's attempt, so one failing `attrib.exe` rejects both.
  const both = await Promise.allSettled([ensure(folder), ensure(folder)])
  expect([both.map(({ status }) => status), calls.length]).toEqual([['rejected', 'rejected'], 1])
  code = 0
  await Promise.all([ensure(folder), ensure(folder)])
  await ensure(folder)
  // One call failed before. The repeated attempt makes four, shared by two callers, and the last
  // `ensure` adds none because a successful attempt is kept.
  expect(calls).toHaveLength(1 + 4)
})
