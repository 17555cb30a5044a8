/*
 * Runs the app test against local HTTP servers and an MCP server fixture, and checks both the
 * report it gives and the connection it leaves behind. The cases that need an app write one called
 * `notes`, store a key or a sign-in where the setup takes one, run the test and read the
 * connection back. Many of them run it several times and change the server, the key or the setup
 * in between, so the order of their statements matters. The secret scan and the sign-in check are
 * also called directly, without a full test run.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { call } from '@orpc/server'
import { unwrap } from '@tesselwick/shared/result.ts'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { AppManifest } from '../../../src/shared/apps/manifest.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { credentialFor } from '../command/calling/failures.ts'
import { isConnected, readConnection, recordConnection } from '../connections/standing.ts'
import { startMcpServer } from '../mcp/mcp-server.fixture.ts'
import { GUIDE_PROMPTS } from '../guides/guides.ts'
import { listedApps } from '../procedures/listed-apps.ts'
import { appProcedures } from '../procedures/procedures.ts'
import { openAppsForTest } from '../records/apps.fixture.ts'
import { loadApp } from '../records/read-apps.ts'
import { writeApp, writeAppGuide, writeAppSetup } from '../records/write-apps.ts'
import { createAppsConfig } from '../stores/apps-config.ts'
import { formatAppTestReport } from './report.ts'
import { runAppTest } from './run-app-test.ts'
import { scanAppRecord } from './run-app-test.ts'
import { checkAppSignIns } from './sign-in-checks.ts'

/**
 * One store serves all the tests here. It is handed to the fixture before each test, so a key set
 * through `apps` is the one that runAppTest finds.
 */
const apps = createAppsConfig()
/**
 * Replaced before each test. The protector in it lets a test lock and unlock the keyring.
 */
let keys: ReturnType<typeof openKeysForTest>
beforeEach(() => {
  keys = openKeysForTest()
  openAppsForTest({ ...getWorkspaceConfig(), rootDir: undefined, apps } as never)
})

/**
 * The slug is fixed, so a second call or a later writeAppSetup changes the same app. Tests of an
 * MCP server pass an empty guide, since such a server describes its own tools.
 */
const setUp = (manifest: AppManifest, guide = 'Ask for notes.') => writeApp({ slug: 'notes', name: 'Notes', guide, manifest })
/**
 * Counts only `fail`. An API app without its key gives ['credential'], because the canary is then
 * skipped and not failed.
 */
const failedIn = ({ checks }: { checks: readonly { name: string; status: string }[] }) =>
  checks.filter(({ status }) => status === 'fail').map(({ name }) => name)

/** Starts an API that accepts one key and answers as the test says. */
async function startApi() {
  // The handler reads this object at each request, so a test can change the next answer without
  // restarting the server.
  const answer = { status: 200 }
  const http = createServer((request, response) => {
    // The key ends in a double quote on purpose of the echo below: JSON.stringify escapes it, so
    // the answer holds the key in another spelling than the stored one, and redaction has to
    // recognise that too.
    const isKnown = request.headers['x-key'] === 'k3y"'
    // A wrong key gets 401 whatever the test has set. Without the header, JSON.stringify returns
    // undefined and the body reads `you sent undefined`.
    response.writeHead(isKnown ? answer.status : 401).end(`you sent ${JSON.stringify(request.headers['x-key'])}`)
  })
  // Port 0 lets the system pick a free port. The address is only known once the server listens, so
  // this has to be awaited before the URL is built.
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void http.close())
  const url = `http://127.0.0.1:${(http.address() as AddressInfo).port}`
  const manifest: AppManifest = { type: 'api', url, auth: { kind: 'header', header: 'X-Key' }, test: { path: '/me', method: 'GET' } }
  return { answer, close: () => new Promise((resolve) => http.close(resolve)), manifest, url }
}

test('an API app is only connected by its test, with the setup that was tested', async () => {
  const { answer, manifest, url } = await startApi()
  await setUp(manifest)
  // Nothing is stored yet, so the credential check fails, no request is sent, and the app is
  // recorded as needing a key.
  expect(failedIn(await runAppTest('notes'))).toEqual(['credential'])
  expect(readConnection('notes')?.status).toBe('needs-key')

  apps.setCredential('notes', { origin: url, value: 'wrong"' })
  const refused = formatAppTestReport(await runAppTest('notes'))
  expect(refused).toContain('FAIL canary: GET /me answered 401: you sent "[key removed by Tesselwick]"')
  expect(readConnection('notes')?.status).toBe('needs-key')

  apps.setCredential('notes', { origin: url, value: 'k3y"' })
  // The key is right now, but the service fails. An app that was never connected has no state
  // worth keeping, so this is recorded as `failed`.
  answer.status = 500
  await runAppTest('notes')
  expect(readConnection('notes')).toMatchObject({ status: 'failed', error: expect.stringContaining('500') })
  answer.status = 200
  expect((await runAppTest('notes')).passed).toBe(true)
  const tried = await loadApp('notes')
  expect(tried.ok && isConnected(readConnection('notes'), tried.value.manifestHash)).toBe(true)
  // Another URL gives another manifest hash, so the connection recorded for the tested setup no
  // longer counts for this one.
  await writeAppSetup('notes', { ...manifest, url: `${url}/other` })
  const edited = await loadApp('notes')
  expect(edited.ok && isConnected(readConnection('notes'), edited.value.manifestHash)).toBe(false)
})

test('a server’s tools are counted, and the number is stored with the connection', async () => {
  const { url } = await startMcpServer({ tools: [{ name: 'a' }, { name: 'b' }] })
  await setUp({ type: 'mcp', url, auth: { kind: 'none' } }, '')
  expect((await runAppTest('notes')).passed).toBe(true)
  expect(readConnection('notes')).toMatchObject({ status: 'connected', toolCount: 2 })
})

test('a server that is out of order for a while stays connected', async () => {
  let isDown = false
  // While `isDown` is false the guard returns false and the server answers as usual. Afterwards it
  // sends the 503 itself and returns true.
  const { url } = await startMcpServer({ guard: (_, response) => isDown && Boolean(response.writeHead(503).end('Back soon')) })
  await setUp({ type: 'mcp', url, auth: { kind: 'none' } }, '')
  await runAppTest('notes')
  const connected = readConnection('notes')
  isDown = true
  expect(await runAppTest('notes')).toMatchObject({ undecided: `${new URL(url).host} answered with an error (503).` })
  // Compares the whole record, so even a renewed `connectedAt` would make this fail.
  expect(readConnection('notes')).toEqual(connected)
})

test('the person is asked for nothing if the setup says that the service needs no key, and that is true', async () => {
  const { manifest } = await startApi()
  // With `none` the credential check passes without a key, so the request goes out bare and the
  // service answers 401.
  await setUp({ ...manifest, auth: { kind: 'none' } })
  expect(formatAppTestReport(await runAppTest('notes'))).toContain('Write the `auth` that it takes with `tesselwick app setup notes`')
  // The hint about `auth` stands on a second line of the detail. The report shows it, but the
  // stored error keeps the first line only.
  expect(readConnection('notes')).toMatchObject({ status: 'failed', error: 'GET /me answered 401: you sent undefined' })
})

test('a local server only runs once the person has allowed exactly this setup', async () => {
  await setUp({ type: 'mcp-local', runtime: 'node', package: 'notes-server', auth: { kind: 'none' } })
  const report = await runAppTest('notes')
  // The credential check passes because the setup takes no key, so the missing approval only shows
  // when the server is to be started.
  expect(failedIn(report)).toEqual(['canary'])
  expect(readConnection('notes')?.status).toBe('needs-approval')
  // Nothing can be installed here, and the person reads more than that it failed.
  recordConnection('notes', { status: 'needs-approval', approvedManifestHash: unwrap(await loadApp('notes')).manifestHash })
  await runAppTest('notes')
  expect(readConnection('notes')).toMatchObject({ status: 'failed', trouble: expect.stringMatching(/^The program for Notes couldn’t/) })
})

test('for a web app, the person’s answer counts, for the site that it was about', async () => {
  const manifest = { type: 'web', url: 'https://notes.test' } as const
  await setUp(manifest)
  await runAppTest('notes')
  expect(readConnection('notes')).toMatchObject({
    status: 'needs-sign-in',
    error: expect.stringContaining('has not said they are signed in'),
  })
  const app = await loadApp('notes')
  // Stands in for the person's answer. The hash ties it to the site that the manifest names at
  // this moment.
  recordConnection('notes', { status: 'connected', manifestHash: app.ok ? app.value.manifestHash : '' })
  expect((await runAppTest('notes')).passed).toBe(true)
  await writeAppSetup('notes', { ...manifest, url: 'https://other.test' })
  // The record still says `connected`, but for the earlier hash. That is why the report speaks of
  // a changed manifest and not of a person who has said nothing.
  expect(formatAppTestReport(await runAppTest('notes'))).toContain('The manifest changed since the user said')
})

test('a key in the guide or the setup is found, once for each kind', () => {
  const token = `ghp_${'a1B2'.repeat(9)}`
  // The guide holds the token twice, yet gives one finding for it, since findings are collected by
  // label. The setup comes before the guide, and within a file the stored credential comes before
  // the labels.
  const findings = scanAppRecord({
    credential: 'own-key',
    guide: `own-key ${token} ${token}x`,
    setup: { url: 'https://a.test', note: 'own-key' },
  })
  expect(findings.map(({ detail, file }) => [file, detail.split('.')[0].slice(0, 32)])).toEqual([
    ['setup', "Contains the app's stored credent"].map((text) => text.slice(0, 32)),
    ['guide', "Contains the app's stored credent"].map((text) => text.slice(0, 32)),
    ['guide', 'Contains a string that looks like a'.slice(0, 32)],
  ])
})

test.each([
  ['no guide', ''],
  ['a guide with open questions', `Notes.\n${GUIDE_PROMPTS.endpoints}`],
])('a key that works connects an app that has %s, which is still to do', async (_, guide) => {
  const { manifest, url } = await startApi()
  await setUp(manifest, guide)
  // Lists the apps anew at each call, because the test changes the key and the guide in between.
  const shown = async () => (await listedApps()).apps[0]
  apps.setCredential('notes', { origin: url, value: 'wrong' })
  await runAppTest('notes')
  expect(await shown()).toMatchObject({ status: 'needs-key', connection: { trouble: 'Notes didn’t accept the key.' } })
  expect((await shown()).connection).not.toHaveProperty('error')
  apps.setCredential('notes', { origin: url, value: 'k3y"' })
  const report = await runAppTest('notes')
  expect(report.passed).toBe(true)
  expect(formatAppTestReport(report)).toMatch(/is connected, but not ready.*TODO guide: .*Write it|Answer it/s)
  expect(await shown()).toMatchObject({ status: 'connected', needsGuide: true })
  await writeAppGuide('notes', 'GET /me says who you are.')
  // The flag goes away as soon as the guide is written, without another test run.
  expect(await shown()).not.toHaveProperty('needsGuide')
})

test('a key that is an ordinary word doesn’t count as written into the app’s texts, unless it stands there as a value', () => {
  const record = { credential: 'test', guide: 'GET /test is a test.' }
  // The word is the whole value of `id` and `name`, which are exempt, and only a part of the URL
  // and the path. The field called `test` doesn't count, since only values are searched.
  const setup = { id: 'test', name: 'test', type: 'api', url: 'https://test.test/test', test: { path: '/test' } }
  expect(scanAppRecord({ ...record, setup })).toEqual([])
  // In the first row the key is a whole value of its own. In the second it is only part of one, so
  // it has to be recognised by what stands before it.
  for (const args of [['--token', 'test'], ['--token=test']])
    expect(scanAppRecord({ ...record, setup: { ...setup, args } })).toHaveLength(1)
  expect(scanAppRecord({ ...record, setup, guide: 'Send "Authorization: Bearer test".' })).toHaveLength(1)
})

test('an app is only signed out if the service refuses the sign-in', async () => {
  const tokens = { access_token: 'old' }
  let status = 500
  const http = createServer((_, response) => response.writeHead(status).end())
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void http.close())
  const url = `http://127.0.0.1:${(http.address() as AddressInfo).port}`
  await setUp({ type: 'api', url, auth: { kind: 'oauth' }, test: { path: '/', method: 'GET' } })
  const app = await loadApp('notes')
  apps.oauth?.store.saveTokens('notes', { origin: url, value: tokens })
  recordConnection('notes', { status: 'connected', connectedAt: 5, manifestHash: app.ok ? app.value.manifestHash : '' })
  // A 500 says nothing about the sign-in, so the app keeps its connection.
  expect(await checkAppSignIns()).toEqual([])
  status = 401
  expect(await checkAppSignIns()).toEqual(['notes'])
  expect(readConnection('notes')).toMatchObject({ status: 'needs-sign-in', connectedAt: 5 })
  // The service still answers 401, but the app already needs a sign-in and isn't reported a second
  // time.
  expect(await checkAppSignIns()).toEqual([])
})

test.each([['a key'], ['a sign-in']])(
  'an app connected with %s stays so while the keyring is locked, and nobody is asked for another',
  async (by) => {
    const { url } = await startMcpServer({ tools: [] })
    await setUp({ type: 'mcp', url, auth: { kind: by === 'a key' ? 'bearer' : 'oauth' } })
    const { origin } = new URL(url)
    if (by === 'a key') apps.setCredential('notes', { origin, value: 'k3y' })
    else apps.oauth?.store.saveTokens('notes', { origin, value: { access_token: 'old' } })
    const app = await loadApp('notes')
    recordConnection('notes', { status: 'connected', manifestHash: app.ok ? app.value.manifestHash : '' })
    const connected = readConnection('notes')

    // From here on the key or sign-in is still stored but can't be read. The test run, the app
    // list, a task's call and the inspector must each say so without changing the connection.
    keys.protector.isLocked = true
    expect(await checkAppSignIns()).toEqual([])
    const report = await runAppTest('notes')
    expect(report.undecided).toBe('Your saved keys can’t be read right now. The keyring is locked.')
    expect(formatAppTestReport(report)).toContain("don't ask for another one")
    const [listed] = (await listedApps()).apps
    expect(listed).toMatchObject({ locked: report.undecided, status: 'connected' })
    expect(() => credentialFor({ slug: 'notes', manifest: unwrap(app).manifest }, 'task')).toThrow('Only the user can unlock the keyring')
    const inspected = call(appProcedures.inspector.tools, { slug: 'notes' }, { context: {} as ProcedureContext })
    await expect(inspected).rejects.toMatchObject({ message: report.undecided })
    expect(readConnection('notes')).toEqual(connected)

    keys.protector.isLocked = false
    // Unlocking is enough: nothing was entered again, so the stored key or sign-in has survived.
    expect((await runAppTest('notes')).passed).toBe(true)
  },
)

test('a test that doesn’t reach the service, or finds it out of order, leaves a connected app connected, and a new one says so', async () => {
  const { answer, close, manifest, url } = await startApi()
  await setUp(manifest)
  apps.setCredential('notes', { origin: url, value: 'k3y"' })
  await runAppTest('notes')
  const connected = readConnection('notes')
  answer.status = 503
  expect(await runAppTest('notes')).toMatchObject({ undecided: `${new URL(url).host} answered with an error (503).` })
  expect(readConnection('notes')).toEqual(connected)
  // Once the server is closed, connections to its port are refused. This covers a service that
  // can't be reached, where the 503 above covered one that answers with an error.
  await close()
  const why = `Couldn’t reach ${new URL(url).host}.`
  expect(await runAppTest('notes')).toMatchObject({ passed: false, undecided: why })
  expect(readConnection('notes')).toEqual(connected)

  // Another test path changes the manifest hash, so the app no longer counts as connected. The
  // same network failure is now recorded as `failed`, and the report isn't undecided any more.
  await writeAppSetup('notes', { ...manifest, test: { path: '/you', method: 'GET' } })
  expect((await runAppTest('notes')).undecided).toBeUndefined()
  expect(readConnection('notes')).toMatchObject({ status: 'failed', error: why })
})
