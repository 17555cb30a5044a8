/*
 * Takes a Claude account through download, sign-in, usage, sign-out, loss and recovery, with a
 * fake program in place of Claude Code. A local server hands out the program, and a manifest named
 * by an environment variable gives its address, size and hash. Tests steer the fake with
 * `program.change`, or replace its account with `become`. Both bypass the app, so a test that
 * changes a settled account asks for a forced refresh before it expects a new status.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { addLogTransport, type LogLine } from '../../../base/logger.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { onSignedOut } from '../../../platform/sign-in/signed-out.ts'
import { givePlatform } from '../../../platform/platform.fixture.ts'
import { createFakeProgram, type FakeAccount, type FakeProgram } from '../driver/fake-program.fixture.ts'
import { followClaudeAccount } from '../follow-claude.ts'
import { accountDir, installedCopy, removeOlderCopies } from './installed-copy.ts'
import { statusOutput } from './read-sign-in.ts'
import { splitPastedCode } from './sign-in-link.ts'
import { cancelClaudeSignIn, signInToClaude, submitClaudeSignInCode } from './sign-in.ts'
import {
  claudeAccountProviderConfigs,
  claudeAccountStatus,
  claudeAccountUsage,
  refreshClaudeAccountStatus,
  signOutOfClaude,
} from './status.ts'

const ada = { kind: 'signed-in', email: 'ada@example.com', plan: 'Max' }
const lines: LogLine[] = []
const opened: string[] = []
const noted: unknown[] = []
const comeForward = vi.fn<() => void>()
let program: FakeProgram
/**
 * What the server sends. A test can replace it after the manifest was written, so that the two no
 * longer match.
 */
let served: Buffer
let address = ''
let hasBrowser = true
let isCutShort = false
const server = createServer((_, response) => {
  // Announces the full length but closes the connection after one byte, so the client sees a
  // broken transfer and not a short file.
  if (isCutShort) response.writeHead(200, { 'content-length': served.length }).write('#', () => response.destroy())
  else response.end(served)
})

beforeAll(async () => {
  addLogTransport({ name: 'test', level: 'debug', write: (line) => void lines.push(line) })
  onSignedOut((_, accounts) => void noted.push(accounts))
  // `push` returns the new length, which is above zero, so the result is `hasBrowser` and the
  // address is recorded either way.
  givePlatform({ comeForward, openExternal: (url) => Promise.resolve(opened.push(url) > 0 && hasBrowser) })
  // Port 0 lets the system choose a free port, so the address is known only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  server.close()
  vi.unstubAllEnvs()
})

/** A computer without Claude Code. The app knows where to download the fake one. */
beforeEach(() => {
  const folder = mkdtempSync(path.join(tmpdir(), 'claude-'))
  program = createFakeProgram(path.join(folder, 'program'))
  served = readFileSync(program.executablePath)
  setWorkspaceConfig({ userDataDir: folder, workspaceMachineDir: path.join(folder, 'workspace') } as unknown as WorkspaceConfig)
  const platform = {
    binary: 'claude',
    sha256: createHash('sha256').update(served).digest('hex'),
    size: served.length,
    packageName: '@claude/code',
    packageVersion: '1.0.0',
  }
  // The key names the computer that runs the test, such as `linux-x64`, so the app finds a build
  // for it anywhere.
  const manifest = { version: '2.1.300', files: address, platforms: { [`${process.platform}-${process.arch}`]: platform } }
  writeFileSync(path.join(folder, 'release.json'), JSON.stringify(manifest))
  vi.stubEnv('TESSELWICK_CLAUDE_CODE', path.join(folder, 'release.json'))
  // Must follow `setWorkspaceConfig`, because the account's folder lies in the workspace set
  // there.
  become({ loggedIn: false })
  hasBrowser = true
  isCutShort = false
  // Emptied in place, because the callbacks registered in `beforeAll` keep writing to these same
  // arrays.
  for (const list of [lines, opened, noted]) list.length = 0
})

/** Changes the account of the installed copy without the app. */
function become(account: FakeAccount) {
  mkdirSync(accountDir(), { recursive: true })
  writeFileSync(path.join(accountDir(), 'fake-account.json'), JSON.stringify(account))
}
const refresh = () => refreshClaudeAccountStatus({ force: true })
/**
 * `expect.fail` throws while there is no link, which makes `waitFor` try again. An existing link
 * is returned at once, even if it is an old one.
 */
const linkOffered = () => vi.waitFor(() => claudeAccountStatus().signInLink ?? expect.fail('No link yet'))

test('a build without a release offers no Claude account', async () => {
  vi.stubEnv('TESSELWICK_CLAUDE_CODE', '')
  expect(await signInToClaude()).toEqual({
    error: "Claude Code isn't available for this computer.",
    status: { kind: 'not-installed', canInstall: false },
  })
})

test('a download that differs from the published file is never run', async () => {
  // Only the served bytes change. The manifest keeps the hash and size of the original.
  served = Buffer.from(`${served.toString()}\n# changed on its way`)
  const failed = 'The download isn’t the file that was published.'
  expect(await signInToClaude()).toMatchObject({ error: `Claude Code didn't install: ${failed}`, status: { install: { failed } } })
  expect(program.notes()).toEqual([])
  // The rejected download must not stay behind, where it could be taken for an installed copy.
  expect(readdirSync(path.join(accountDir(), '../../claude-code'))).toEqual([])
})

test('an interrupted download is reported as such', async () => {
  isCutShort = true
  const { error } = await signInToClaude()
  expect(error).toBe("Claude Code didn't install: The download failed. Check your connection and try again.")
})

test('a copy that hangs and ignores signals blocks nothing', async () => {
  const hanging = path.join(accountDir(), 'hanging')
  // An ignored signal stays ignored across `exec`, so the sleeping process doesn't react to TERM
  // either. The call has to fail long before the 30 seconds are over.
  writeFileSync(hanging, "#!/bin/sh\ntrap '' TERM\nexec sleep 30\n", { mode: 0o755 })
  await expect(statusOutput(hanging, [], 300)).rejects.toThrow('Command failed')
})

test('a person signs in with their browser, sees the usage of the plan, and signs out', async () => {
  const signedIn = signInToClaude()
  // There are two links: the one offered in the app leads to a code for use on another device, and
  // the one opened in the browser leads straight to the login.
  expect(await linkOffered()).toMatch(/^https:\/\/claude\.test\/code\?/)
  await vi.waitFor(() => expect(opened).toEqual([expect.stringMatching(/^https:\/\/claude\.test\/login\?/)]))
  expect(claudeAccountStatus()).toMatchObject({ kind: 'signed-out', signingIn: true })
  program.change({ isApproved: true })
  expect(await signedIn).toEqual({ status: ada })
  expect(comeForward).toHaveBeenCalled()
  expect(claudeAccountProviderConfigs()).toMatchObject([
    { apiKey: 'NOT_NEEDED', configDir: accountDir(), executablePath: await installedCopy() },
  ])
  expect(await signInToClaude()).toEqual({ status: ada })

  const resets_at = '2027-01-01T00:00:00Z'
  const model_scoped = [{ display_name: 'Opus', utilization: 100, resets_at }]
  // The weekly limit has no utilization and is left out of the result. The five-hour limit has no
  // reset time, so its entry has none either.
  program.change({ usage: { rate_limits: { five_hour: { utilization: 12.5 }, seven_day: { utilization: null }, model_scoped } } })
  expect(await claudeAccountUsage()).toEqual([
    { label: '5-hour', used: 12.5 },
    { family: 'Opus', label: 'Opus weekly', used: 100, resetsAt: resets_at },
  ])

  // The account can't be recorded, like on a full disk.
  const file = path.join(accountDir(), 'tesselwick-signed-in')
  rmSync(file)
  // A folder of the same name makes writing the file fail, whatever the rights of the user who
  // runs the test.
  mkdirSync(file)
  become({ loggedIn: true, authMethod: 'claude.ai', email: 'eva@example.com' })
  expect(await refresh()).toMatchObject({ kind: 'signed-in', email: 'eva@example.com' })
  rmdirSync(file)

  expect(await signOutOfClaude()).toEqual({ kind: 'signed-out' })
  expect(claudeAccountProviderConfigs()).toEqual([])
  // A sign-out that the person asked for isn't reported as a lost account.
  expect(noted.at(-1)).toEqual([])
})

test('a person signs in with a code from another device, and a code that Claude refuses leads to a new link', async () => {
  expect(await submitClaudeSignInCode('good-code')).toEqual({ error: 'No sign-in is waiting. Press Continue with Claude again.' })
  const signedIn = signInToClaude()
  const first = new URL(await linkOffered())
  expect(await submitClaudeSignInCode('#')).toEqual({ error: "That doesn't look like a sign-in code." })
  expect(await submitClaudeSignInCode('bad-code')).toMatchObject({
    error: expect.stringMatching(/^Claude didn't accept that code\./) as string,
  })
  // The refused link must be gone by the time the submission settles, since `linkOffered` would
  // otherwise return it immediately.
  expect(await linkOffered()).not.toBe(first.href)
  // The code itself would be accepted. It is refused because of the state from the first link.
  const old = `good-code#${first.searchParams.get('state')}`
  expect(await submitClaudeSignInCode(old)).toMatchObject({ error: expect.stringMatching(/^That code is from an earlier/) as string })
  // Surrounding spaces are ignored, and a code without a # counts as belonging to the current
  // link.
  expect(await submitClaudeSignInCode('  good-code ')).toEqual({})
  expect(await signedIn).toEqual({ status: ada })
  // Neither codes nor the state in links may reach the log, even at debug level.
  expect(JSON.stringify(lines)).not.toMatch(/good-code|state=/)
})

test('a sign-in that is canceled, replaced or closed with its window ends once, and a sign-out stays', async () => {
  const closed = new AbortController()
  const byWindow = signInToClaude(closed.signal)
  await linkOffered()
  closed.abort()
  expect(await byWindow).toEqual({ status: { kind: 'signed-out' } })

  const cancelled = signInToClaude()
  await linkOffered()
  cancelClaudeSignIn()
  expect(await cancelled).toEqual({ status: { kind: 'signed-out' } })

  const overtaken = signInToClaude()
  const link = await linkOffered()
  const next = signInToClaude()
  expect((await overtaken).status?.kind).toBe('signed-out')
  // The old link may still be offered for a moment after the second sign-in starts, so the
  // comparison is repeated until it has changed.
  await vi.waitFor(async () => expect(await linkOffered()).not.toBe(link))
  const signedOut = signOutOfClaude()
  // The approval comes after the sign-out has begun, and must not bring the account back.
  program.change({ isApproved: true })
  expect(await signedOut).toEqual({ kind: 'signed-out' })
  expect(await next).toEqual({ status: { kind: 'signed-out' } })

  // Without a link, the cancellation arrives while the program is still being asked for one.
  program.change({ hasNoLink: true, isApproved: false })
  const asked = () => program.notesOf('control').filter(({ request }) => request.subtype === 'claude_authenticate').length
  // The notes also contain the requests of earlier sign-ins, so the test waits for one more than
  // before.
  const askedBefore = asked()
  const early = signInToClaude()
  await vi.waitFor(() => expect(asked()).toBe(askedBefore + 1), { timeout: 10_000 })
  cancelClaudeSignIn()
  program.change({ hasNoLink: false })
  expect(await early).toEqual({ status: { kind: 'signed-out' } })
  // The four sign-ins that got a link each opened the browser once: closed, canceled, overtaken
  // and its successor. The early one opened nothing.
  expect(opened).toHaveLength(4)

  hasBrowser = false
  expect(await signInToClaude()).toEqual({ error: 'Your browser couldn’t be opened.', status: { kind: 'signed-out' } })
})

test('the person is told if a sign-in has expired, was lost, or uses a key', async () => {
  program.change({ isApproved: true })
  await signInToClaude()
  // The account file still says signed in. The expiry shows only in the status text.
  program.change({ statusText: 'Login method: Claude Max account (expired)' })
  const expired = { kind: 'signed-out', expired: true }
  expect(await refresh()).toEqual(expired)
  expect(noted.at(-1)).toEqual([{ providerConfigId: 'claude-account', label: 'ada@example.com' }])
  become({ loggedIn: false })
  // Once the sign-in is lost, a program that reports no account at all doesn't turn this into an
  // ordinary sign-out.
  expect(await refresh()).toEqual(expired)
  become({ loggedIn: true, authMethod: 'api_key' })
  expect(await refresh()).toEqual({ kind: 'not-a-plan' })
  // An account that uses a key replaces the lost one, so the report is withdrawn, though it
  // provides no connection.
  expect(noted.at(-1)).toEqual([])
  expect(claudeAccountProviderConfigs()).toEqual([])
})

test.each([
  ['as the app starts', async () => onTestFinished(followClaudeAccount())],
  ['as the person continues with Claude', () => signInToClaude()],
])('an account whose copy is missing or too old for a new build is restored by itself %s', async (_, comesBack) => {
  program.change({ isApproved: true })
  await signInToClaude()
  // Removes the program but not the account's folder, so the sign-in survives and only the copy
  // has to be fetched again.
  rmSync(path.join(accountDir(), '../../claude-code'), { recursive: true })
  expect(await refresh()).toEqual({ kind: 'not-installed', canInstall: true })
  await comesBack()
  await vi.waitFor(() => expect(claudeAccountStatus()).toEqual(ada), { timeout: 5000 })
  // The one opening belongs to the first sign-in. Restoring the copy needs no browser.
  expect(opened).toHaveLength(1)
})

test('an older copy is used until the required release is there, unless it is too old', async () => {
  const root = path.join(accountDir(), '../../claude-code')
  const put = (version: string) => {
    mkdirSync(path.join(root, version), { recursive: true })
    // An empty file is enough, since these copies are looked up but not run.
    writeFileSync(path.join(root, version, 'claude'), '')
    return path.join(root, version, 'claude')
  }
  // The first version is too old, and a folder whose name starts with a dot doesn't count as
  // installed.
  for (const version of ['2.1.9', '.2.1.299']) put(version)
  expect(await installedCopy()).toBeUndefined()
  put('2.1.286')
  // Versions are compared by number: 1000 is above 286, although `2.1.1000` sorts before `2.1.286`
  // as text.
  const older = put('2.1.1000')
  expect(await installedCopy()).toBe(older)
  const wanted = put('2.1.300')
  // The required release wins even over a higher version.
  expect(await installedCopy()).toBe(wanted)

  // Two downloads: one is still running, and one was interrupted last week when the app ended.
  put('.arriving-now')
  put('.arriving-then')
  // The modification time tells an abandoned download from a running one, so it is set back by
  // seven days.
  utimesSync(path.join(root, '.arriving-then'), new Date(), new Date(Date.now() - 7 * 24 * 60 * 60_000))
  await removeOlderCopies()
  // Gone are 2.1.9, 2.1.286 and the abandoned download. The highest other version stays beside the
  // required one.
  expect(readdirSync(root).toSorted()).toEqual(['.2.1.299', '.arriving-now', '2.1.1000', '2.1.300'])
})

test.each([
  ['code', { code: 'code', state: 'now' }],
  ['code#other#more', { code: 'code', state: 'other' }],
])('the pasted text %j is read like Claude’s page shows it', (pasted, expected) => {
  // The state is what stands between the first and second #, or the current one if there is no #.
  // An unknown state such as `other` passes here, because only those in the set count as earlier.
  expect(splitPastedCode(pasted, 'now', new Set())).toEqual(expected)
})

test.each([
  ['code#', 'That code is missing the part after the #.'],
  ['#now', "That doesn't look like a sign-in code."],
  ['code#before', 'That code is from an earlier sign-in link.'],
])('the pasted text %j is refused with an explanation', (pasted, words) => {
  // `before` is in the set of earlier states, which gives it an explanation of its own.
  expect(() => splitPastedCode(pasted, 'now', new Set(['before']))).toThrow(words)
})
