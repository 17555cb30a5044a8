/*
 * Runs small Node.js host programs, written into a temporary home folder, against the connection
 * check, and tests manifest lookup and app opening with them. Each helper notes its process id in
 * a `started` file before it reads anything, so the tests can tell whether it was started and
 * whether it has ended since. The platform is passed in, which lets the macOS and Windows lookups
 * run from the same home folder.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createDesktopAppChecks } from './desktop-app-checks.ts'
import type { DesktopApps } from './desktop-apps.ts'
import { readHostManifest } from './host-manifest.ts'

const ID = 'a'.repeat(32)
/**
 * The `ö` takes two bytes in UTF-8, so the question `{"hello":"wörld"}` has 17 characters but 18
 * bytes. A length counted in characters would make the helper see `wrong length`.
 */
const APPS: DesktopApps = {
  [ID]: { name: 'Vault', host: 'test.vault', ask: { hello: 'wörld' }, refusal: 'unknown browser', appBeside: ['vault', 'old-vault'] },
}

function newHome() {
  const home = mkdtempSync(path.join(tmpdir(), 'desktop-app-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  return home
}

/** Installs a host program in Node.js in a home folder. `reply(text)` sends a message, and `asked` is the first one that it received. */
function installHost(home: string, script: string, allowed_origins: unknown[] = [`chrome-extension://${ID}/`]) {
  const program = path.join(home, 'app/helper')
  // This is the second Linux folder that is searched, after the one in `/etc`.
  const manifest = path.join(home, '.config/google-chrome/NativeMessagingHosts/test.vault.json')
  for (const file of [program, manifest]) mkdirSync(path.dirname(file), { recursive: true })
  // The helper is run through its `#!` line, so it needs the executable bit that is set below.
  writeFileSync(
    program,
    `#!${process.execPath}
const { appendFileSync } = require('node:fs')
appendFileSync(${JSON.stringify(path.join(home, 'started'))}, process.pid + '\\n')
const frame = (text) => { const body = Buffer.from(text); const length = Buffer.alloc(4); length.writeUInt32LE(body.length); return Buffer.concat([length, body]) }
process.stdin.once('data', (bytes) => {
  const asked = bytes.readUInt32LE() === bytes.length - 4 ? bytes.toString('utf8', 4) : 'wrong length'
  ${script}
})`,
  )
  chmodSync(program, 0o755)
  writeFileSync(manifest, JSON.stringify({ path: program, allowed_origins }))
}

/**
 * The short timeout replaces the default of five seconds, which the helper that says nothing would
 * otherwise use up in full.
 */
const checksIn = (home: string, openPath = async () => ok()) =>
  createDesktopAppChecks({ apps: APPS, home, platform: 'linux', openPath, replyTimeoutMs: 1500 })

// The first helper's `yes` frame is 7 bytes, cut after bytes 2 and 5, so even the length arrives
// in two parts. The refusal sent right behind it must be ignored. The half answer keeps 19 of 23
// bytes, the length and the 15 of `unknown browser`, and is judged when the program closes.
test.for<[string, string, string | null]>([
  [
    'takes it, in pieces and with a second message',
    `const all = Buffer.concat([frame(asked === '{"hello":"wörld"}' && process.argv[2] === 'chrome-extension://${ID}/' ? 'yes' : 'unknown browser'), frame('unknown browser')])
     process.stdout.write(all.subarray(0, 2)); setTimeout(() => process.stdout.write(all.subarray(2, 5)), 20); setTimeout(() => process.stdout.write(all.subarray(5)), 40)`,
    'connected',
  ],
  ['refuses it', `process.stdout.write(frame('{"error":"unknown browser"}'))`, 'refused'],
  ['refuses it in half an answer', `process.stdout.write(frame('unknown browser, go').subarray(0, 19), () => process.exit())`, 'refused'],
  ['ends without a word', 'process.exit()', null],
  ['says nothing', 'setInterval(() => {}, 1000)', null],
])('a desktop app that %s', async ([, script, answer]) => {
  const home = newHome()
  installHost(home, script)
  expect(await checksIn(home).checkExtensionConnection(ID)).toBe(answer)
  const pid = Number(readFileSync(path.join(home, 'started'), 'utf8'))
  // Signal 0 only tests whether the process exists. The wait is needed because a killed process
  // takes a moment to disappear.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'))
})

test('an app that is not installed, or does not know the extension, is not started', async () => {
  const home = newHome()
  const checks = checksIn(home)
  expect(await checks.checkExtensionConnection(ID)).toBe('no-app')
  // The number among the origins is dropped without making the whole manifest unusable, so what
  // decides is that this extension isn't listed.
  installHost(home, '', [7, 'chrome-extension://other/'])
  expect(await checks.checkExtensionConnection(ID)).toBe('no-app')
  expect(await checks.checkExtensionConnection('b'.repeat(32))).toBeNull()
  expect(existsSync(path.join(home, 'started'))).toBe(false)
  installHost(home, '')
  // The manifest still allows the extension but its program is gone, so the start fails and the
  // answer is null, not `no-app`.
  rmSync(path.join(home, 'app'), { recursive: true })
  expect(await checks.checkExtensionConnection(ID)).toBeNull()
  // `constructor` exists on every plain object, so a lookup that didn't ask for own keys would
  // find it.
  expect([checks.desktopAppOf(ID), checks.desktopAppOf('constructor')]).toEqual([{ name: 'Vault' }, null])
})

test('the app next to the host program is opened, and on macOS the outermost one around it', async () => {
  const home = newHome()
  installHost(home, '')
  const opened: string[] = []
  const openPath = async (place: string) => {
    opened.push(place)
    return fail(new Error('no such app'))
  }
  const openOn = (platform: NodeJS.Platform) => createDesktopAppChecks({ apps: APPS, home, platform, openPath }).openDesktopApp(ID)
  // Nothing is at `app/vault` yet. The failed start is only logged, so this call must not throw.
  await openOn('linux')
  const sign = path.join(home, 'opened')
  writeFileSync(path.join(home, 'app/vault'), `#!/bin/sh\necho > '${sign}'`, { mode: 0o755 })
  await openOn('linux')
  // Opening resolves as soon as the program has started, which can be before the script has
  // written its file.
  await vi.waitFor(() => expect(existsSync(sign)).toBe(true))
  const folder = path.join(home, 'Library/Application Support/Google/Chrome/NativeMessagingHosts')
  mkdirSync(folder, { recursive: true })
  // Two bundles are nested here, and the match stops at the first `.app` followed by a slash. The
  // path needn't exist, since it is only handed to `openPath`.
  const program = '/Applications/Vault.app/Contents/Helper.app/Contents/MacOS/helper'
  writeFileSync(path.join(folder, 'test.vault.json'), JSON.stringify({ path: program, allowed_origins: [] }))
  await openOn('darwin')
  expect(opened).toEqual(['/Applications/Vault.app'])
})

test('on Windows the person’s own registry is preferred to the machine’s, and keys without a value are skipped', async () => {
  const home = newHome()
  const file = path.join(home, 'vault.json')
  writeFileSync(file, '{ "path": "C:\\\\Vault\\\\helper.exe", "allowed_origins": [] }')
  const asked: string[] = []
  const run: RunProgram = async (_program, [, key = '']) => {
    asked.push(key)
    // The person's key answers without a value, so the search has to go on to the machine's key,
    // whose value ends at the line break.
    const stdout = key.startsWith('HKCU') ? '    (Default)    REG_SZ    \r\n' : `${key}\r\n    (Default)    REG_SZ    ${file}\r\n\r\n`
    return { code: 0, signal: null, stdout, stderr: '', timedOut: false, truncated: false }
  }
  expect(await readHostManifest('test.vault', { platform: 'win32', home, run })).toEqual({
    path: 'C:\\Vault\\helper.exe',
    allowed_origins: [],
  })
  expect(asked).toEqual(['HKCU', 'HKLM'].map((root) => `${root}\\Software\\Google\\Chrome\\NativeMessagingHosts\\test.vault`))
})
