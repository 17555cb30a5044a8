/*
 * Checks the decisions made while the app launches: overrides from a file, the session bus, the
 * temporary folder, the question about a translated build, the previous development run and the
 * server addresses. Each test gets a fresh folder in `folder`, which is removed afterwards. The
 * environment, platform, program runner or server list is mostly passed in as an argument, so
 * these cases don't depend on the computer. The test of the temporary folder instead changes the
 * process's own `TMPDIR` and has to put it back.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { PlatformApiServer } from '../../base/preferences.ts'
import { readDevInstance, waitForPreviousDevInstance } from './dev-instance.ts'
import { LAUNCH_OVERRIDES_FILENAME, parseLaunchOverrides, readLaunchOverrides } from './launch-overrides.ts'
import { settleTemporaryFolder } from './own-folders.ts'
import { resolvePlatformApiBaseUrl, websiteBaseUrl } from './platform-api.ts'
import { setupDBusEnvironment } from './session-bus.ts'
import { warnIfRunningX64BuildUnderARM64Translation } from './translation-warning.ts'

let folder = ''
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'launch-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

// An unknown key is passed over silently, while a known key with a value of the wrong type is
// reported and counts as false.
test.each([
  ['{"disable-hardware-acceleration":true}', true, []],
  ['{"other":1}', false, []],
  ['{', false, [`${LAUNCH_OVERRIDES_FILENAME} is not valid JSON`]],
  ['[]', false, [`${LAUNCH_OVERRIDES_FILENAME} is not an object`]],
  ['{"disable-hardware-acceleration":"yes"}', false, ['disable-hardware-acceleration must be true or false']],
])('launch overrides of %s', (contents, disableHardwareAcceleration, problems) => {
  expect(parseLaunchOverrides(contents)).toEqual({ overrides: { disableHardwareAcceleration }, problems })
})

test('without a file, or with a folder in its place, nothing is overridden', () => {
  const none = { filePath: path.join(folder, LAUNCH_OVERRIDES_FILENAME), overrides: { disableHardwareAcceleration: false }, problems: [] }
  expect(readLaunchOverrides(folder)).toEqual(none)
  // A folder at the file's path makes the read fail in another way than a missing file does, yet
  // the result has to be the same, without a problem to report.
  mkdirSync(none.filePath)
  expect(readLaunchOverrides(folder)).toEqual(none)
})

test.each([
  ["DBUS_SESSION_BUS_ADDRESS='unix:abstract=/x,guid=1';\nexport A;\n", 'unix:abstract=/x,guid=1'],
  ['DBUS_SESSION_BUS_ADDRESS=unix:path=/run/bus\nDBUS_SESSION_BUS_PID=12\n', 'unix:path=/run/bus'],
  ['nothing', undefined],
])('the bus address ends with its line or its quotes: %j', (text, address) => {
  // There is no `bus` entry in the folder, so the setup falls back to this file. In the first row,
  // the address stops before the closing quote, so neither the quote nor the semicolon ends up in
  // it.
  writeFileSync(path.join(folder, 'dbus-session'), text)
  const environment: Record<string, string | undefined> = { XDG_RUNTIME_DIR: folder, XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' }
  // The store follows from the desktop's name alone, so it is returned even in the last row, where
  // no address is found. `ubuntu:GNOME` is split at the colon and compared in lower case.
  expect(setupDBusEnvironment({ environment, log: silentLogger, platform: 'linux' })).toBe('gnome-libsecret')
  expect(environment.DBUS_SESSION_BUS_ADDRESS).toBe(address)
})

test('the session’s own socket is preferred to the file, and an invalid address is replaced', () => {
  // An empty ordinary file is enough, because the setup only checks that the path exists.
  writeFileSync(path.join(folder, 'bus'), '')
  const environment = { XDG_RUNTIME_DIR: folder, DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere/bus' }
  setupDBusEnvironment({ environment, log: silentLogger, platform: 'linux' })
  expect(environment.DBUS_SESSION_BUS_ADDRESS).toBe(`unix:path=${folder}/bus`)
})

/**
 * Exit code 0 with `1` is the answer that counts as translated on macOS. The line break at the end
 * checks that the output is trimmed.
 */
const run: RunProgram = async () => ({ code: 0, signal: null, stdout: '1\n', stderr: '', timedOut: false, truncated: false })

test.runIf(process.platform !== 'win32')('a missing temporary folder is replaced by a writable one, and the person is told', () => {
  expect(settleTemporaryFolder()).toBeUndefined()
  const missing = path.join(folder, 'gone')
  // Node's `tmpdir()` reads `TMPDIR` again at each call, so this takes effect at once.
  vi.stubEnv('TMPDIR', missing)
  // This also undoes the `TMPDIR` that `settleTemporaryFolder` sets itself. Otherwise later tests
  // would create their folders in `/tmp`.
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(settleTemporaryFolder()).toContain(`${missing} can't be written, so Tesselwick uses /tmp`)
  expect(tmpdir()).toBe('/tmp')
})

test('a translated build only continues if the person agrees or cannot be asked', async () => {
  const ask = (show: () => Promise<string>, arch = 'x64') =>
    warnIfRunningX64BuildUnderARM64Translation({ show, arch, isPackaged: true, platform: 'darwin', run })
  expect(await ask(async () => 'Continue Anyway')).toBe(true)
  expect(await ask(async () => 'Quit')).toBe(false)
  // A dialog that can't be shown must not keep the app from starting, so a rejection counts as
  // agreement.
  expect(await ask(() => Promise.reject(new Error('no window')))).toBe(true)
  const show = vi.fn<() => Promise<string>>(async () => 'Quit')
  expect(await ask(show, 'arm64')).toBe(true)
  expect(show).not.toHaveBeenCalled()
})

test('a development run only waits for the process that it replaces', async () => {
  const file = path.join(folder, 'dev-instance.json')
  const start = async (previous: object) => {
    writeFileSync(file, JSON.stringify(previous))
    const startedAt = performance.now()
    // The wait is short because in the first case the previous process is this test's own, which
    // never ends while it is waited for.
    await waitForPreviousDevInstance({ sessionDir: folder, own: { pid: 1, ppid: 5 }, isDevelopment: true, waitMs: 150 })
    expect(readDevInstance(file)).toEqual({ pid: 1, ppid: 5 })
    // The limit is a little below the 150 ms of the wait, to leave room for a timer that fires
    // early.
    return performance.now() - startedAt > 140
  }
  // Only a living process with the same parent is waited for. The others have another parent, an
  // id that is too high to be in use, or a record that isn't valid. The starts run one after
  // another because they share one file.
  expect([
    await start({ pid: process.pid, ppid: 5 }),
    await start({ pid: process.pid, ppid: 6 }),
    await start({ pid: 999_999_999, ppid: 5 }),
    await start({ pid: 'x' }),
  ]).toEqual([true, false, false, false])
})

test('the server for each choice, by the kind of build', () => {
  const servers = { production: 'https://api.app.example', staging: 'https://staging.api.app.example', local: 'http://localhost:1' }
  // The build's default differs from all the servers, so a fallback to it can be told apart from a
  // choice that was followed.
  const addressOf = (choice: PlatformApiServer | undefined, kind: 'release' | 'local') =>
    resolvePlatformApiBaseUrl({ buildDefault: 'https://default.example', choice, flavor: { kind }, servers })
  const custom = { custom: ' https://mine.example/api/ ' }
  // A release build follows `staging`, but answers `local` and a custom address with its default.
  expect([
    addressOf(undefined, 'local'),
    addressOf('staging', 'release'),
    addressOf('local', 'release'),
    addressOf(custom, 'release'),
  ]).toEqual(['https://default.example', servers.staging, 'https://default.example', 'https://default.example'])
  expect([addressOf('local', 'local'), addressOf(custom, 'local')]).toEqual([servers.local, 'https://mine.example/api'])
})

test('the website that belongs to a server', () => {
  const website = 'https://app.example'
  // Only the host name counts, so the port and path are dropped: `api.app.example` becomes
  // `app.example`.
  expect(websiteBaseUrl('https://api.app.example:8443/v1', website)).toBe('https://app.example')
  expect(websiteBaseUrl('https://staging.api.app.example', website)).toBe('https://staging.app.example')
  expect(websiteBaseUrl('https://other.example', website)).toBe(website)
  expect(websiteBaseUrl('', website)).toBe(website)
  // Only the start is compared, because the local website's full address comes from the build's
  // settings.
  expect(websiteBaseUrl('http://127.0.0.1:9', website)).toMatch(/^http:\/\/localhost/)
})
