/*
 * These tests build the folder of program links in a temporary directory and check its contents,
 * for Linux and Windows rules alike, since the platform is passed in. Each test starts with fresh
 * fake programs and calls the setup repeatedly, as successive launches would. The folder's listing
 * shows whether it was kept or rebuilt, and `.links.json` is there only after a build without
 * failures.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { prependBinDirectoryToPath, setupBinDirectory, type ShippedPrograms } from './bin-folder.ts'

let root = ''
let binDir = ''
let programs: ShippedPrograms
beforeEach(() => {
  // The space in the name makes every path in these tests contain one, so missing quotes would
  // show.
  root = mkdtempSync(path.join(tmpdir(), 'bin folder-'))
  binDir = path.join(root, 'runtime/bin')
  mkdirSync(path.join(root, 'git/cmd'), { recursive: true })
  for (const name of ['app', 'pnpm.cjs', 'rg', 'git/cmd/git.exe']) writeFileSync(path.join(root, name), `#!/bin/sh\necho ${name}\n`)
  chmodSync(path.join(root, 'rg'), 0o755)
  const at = (name: string) => path.join(root, name)
  // `uv` points to a file that doesn't exist, so it must be left out. The same goes for git on
  // Linux, where `git/bin/git` is expected but only `git/cmd/git.exe` was made.
  programs = { node: process.execPath, pnpm: at('pnpm.cjs'), gitDir: at('git'), rg: at('rg'), uv: at('missing') }
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

test('included programs are found by name, and the folder is only rebuilt if they change', () => {
  const environment = { PATH: '/usr/bin' }
  const setUp = () => setupBinDirectory({ binDir, programs, platform: 'linux', environment })
  expect(setUp()).toBe(binDir)
  expect(environment.PATH).toBe(`${binDir}:/usr/bin`)
  const run = (program: string, args: string[]) => execFileSync(program, args, { encoding: 'utf8', env: environment })
  expect([run('rg', []), run('node', ['-p', '1+1'])]).toEqual(['rg\n', '2\n'])

  // A file that setup didn't make reveals a rebuild: it survives while the record matches and goes
  // once `pnpm` is dropped.
  writeFileSync(path.join(binDir, 'stub'), 'of another room')
  setUp()
  expect(readdirSync(binDir)).toEqual(['.links.json', 'node', 'pnpm', 'rg', 'stub'])
  programs = { ...programs, pnpm: undefined }
  setUp()
  expect(readdirSync(binDir)).toEqual(['.links.json', 'node', 'rg'])
  // The record still matches here, so the missing link itself must cause the rebuild.
  rmSync(path.join(binDir, 'rg'))
  setUp()
  expect(readdirSync(binDir)).toContain('rg')
})

test('on Windows, native programs are hard links, others get a shim, and an updated program is linked again', () => {
  // The fake program lies on the same drive as the folder, which hard links require.
  programs = { ...programs, node: path.join(root, 'app'), startFiles: ['pnpm.cjs'] }
  const setUp = () => setupBinDirectory({ binDir, programs, platform: 'win32', environment: {} })
  setUp()
  expect(readdirSync(binDir)).toEqual(['.links.json', 'git.cmd', 'node.exe', 'pnpm.cjs', 'pnpm.cmd', 'rg.exe'])
  expect(readFileSync(path.join(binDir, 'pnpm.cmd'), 'utf8')).toContain(`node "${programs.pnpm}" %*`)
  const before = lstatSync(path.join(binDir, 'rg.exe')).ino
  // Removed first, because writing in place would also change the hard link. The new stamp is
  // `3-5000`, from three bytes and five seconds.
  rmSync(programs.rg!)
  writeFileSync(programs.rg!, 'new')
  utimesSync(programs.rg!, 5, 5)
  setUp()
  expect(readFileSync(path.join(binDir, 'rg.exe'), 'utf8')).toBe('new')
  expect(lstatSync(path.join(binDir, 'rg.exe')).ino).not.toBe(before)

  // A file that the program needs to start is missing, so `node.exe` couldn't run.
  programs = { ...programs, startFiles: ['missing.dll'] }
  // `startFiles` isn't part of the record, so only the missing `node.exe` triggers this rebuild.
  rmSync(path.join(binDir, 'node.exe'))
  setUp()
  expect(readdirSync(binDir)).toEqual(['.links.json', 'git.cmd', 'node.cmd', 'pnpm.cmd', 'rg.exe'])
})

// Skipped for root, whom the permission bits below don't stop.
test.skipIf(process.platform === 'win32' || process.getuid?.() === 0).each([
  { platform: 'linux' as const, held: 'node', others: ['pnpm', 'rg'] },
  { platform: 'win32' as const, held: 'node.exe', others: ['git.cmd', 'pnpm.cmd', 'rg.exe'] },
])(
  'on $platform, a program whose old file can’t be removed costs only its own name, until the next start',
  ({ platform, held, others }) => {
    const place = path.join(binDir, held)
    programs = { ...programs, node: path.join(root, 'app') }
    // A read-only folder with something in it can't be emptied, which imitates a program that is
    // still in use.
    mkdirSync(path.join(place, 'in use'), { recursive: true })
    chmodSync(place, 0o555)
    const setUp = () => setupBinDirectory({ binDir, programs, platform, environment: {} })
    setUp()
    expect(readdirSync(binDir).toSorted()).toEqual([held, ...others].toSorted())
    chmodSync(place, 0o755)
    // The failed build left no record, so this call tries again.
    setUp()
    expect(lstatSync(place).isDirectory()).toBe(false)
    expect(readdirSync(binDir)).toContain('.links.json')
  },
)

// Empty entries are dropped, so `/x::/b:/y` becomes three parts, and `/b` moves to the front.
test.each([
  ['', '/b'],
  ['/b:/x', '/b:/x'],
  ['/x::/b:/y', '/b:/x:/y'],
])('the folder is first on the PATH %j, and only once', (before, after) => {
  const environment = { PATH: before }
  prependBinDirectoryToPath('/b', environment)
  expect(environment.PATH).toBe(after)
})
