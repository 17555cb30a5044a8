/*
 * Calls the app procedures directly, without a window, and checks the rows, connections, log
 * entries and errors that result. The fixtures reopen the apps before each test, and some tests
 * open them again with extra settings such as a trash or a package manager. The servers that tests
 * talk to run on this computer. Where two actions overlap, the test holds back a server's answer
 * or a process, so that the order of events is fixed and not left to timing.
 */
import { existsSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { call } from '@orpc/server'
import { currentPlace } from '@tesselwick/workspace/lib/files/open-places.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { APPS_DOMAIN } from '@tesselwick/workspace/lib/synced/domains.ts'
import { openSyncedStore } from '@tesselwick/workspace/lib/synced/synced-store.ts'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { AppManifest } from '../../../src/shared/apps/manifest.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { openActionLog } from '../../diagnostics/activity/action-log.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { runAccount } from '../command/setting-up/write-app.ts'
import { readConnection, recordConnection } from '../connections/standing.ts'
import { localServerDir } from '../local-servers/server-folder.ts'
import { appsForSessions } from '../for-agents.ts'
import { startMcpServer } from '../mcp/mcp-server.fixture.ts'
import { appKey } from '../records/app-record.ts'
import { openAppsForTest } from '../records/apps.fixture.ts'
import { writeApp, writeAppSetup } from '../records/write-apps.ts'
import { trashIn } from '../../files/actions/trash/system-trash.fixture.ts'
import { createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { createAppsConfig } from '../stores/apps-config.ts'
import { followRemovals } from './change-apps.ts'
import { listedApps } from './listed-apps.ts'
import { appProcedures } from './procedures.ts'

const apps = createAppsConfig()
/**
 * The handlers called here take their input, errors and signal, but nothing from the context, so
 * an empty one will do.
 */
const context = {} as ProcedureContext
/**
 * Kept outside `beforeEach` so that a test can lock the key protector midway.
 */
let keys: ReturnType<typeof openKeysForTest>
beforeEach(() => {
  keys = openKeysForTest()
  // The procedures work on this same `apps` object, so tests can read credentials from it and put
  // connections into it directly.
  openAppsForTest({ ...getWorkspaceConfig(), rootDir: undefined, apps } as never)
})
const setUp = (manifest: AppManifest) => writeApp({ slug: 'notes', name: 'Notes', guide: 'Ask for notes.', manifest })
const slug = 'notes'

/** Starts an API that accepts one key. */
async function startApi() {
  const http = createServer((request, response) =>
    response.writeHead(request.headers.authorization === 'Bearer k3y' ? 200 : 401).end('answer'),
  )
  // Port 0 lets the system pick a free port, which is known only once the server listens. That's
  // why the address is built after this wait.
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void http.close())
  return `http://127.0.0.1:${(http.address() as AddressInfo).port}`
}

test('a key is saved for the place that the person saw, tested at once, and never shown', async () => {
  const url = await startApi()
  const log = openActionLog(newFolder())
  const manifest: AppManifest = { type: 'api', url, auth: { kind: 'bearer' }, test: { path: '/me', method: 'GET' } }
  await setUp(manifest)
  // `origin` defaults to the address that the person saw, even after the app has been pointed
  // elsewhere.
  const save = (value: string, origin = url) => call(appProcedures.saveKey, { slug, origin, value }, { context })

  // The app moves after the person saw its address. The key must then be refused, or it would go
  // to a place that they didn't agree to.
  await writeAppSetup(slug, { ...manifest, url: 'https://elsewhere.test' })
  await expect(save('k3y')).rejects.toMatchObject({
    code: 'API_ERROR',
    message: `The app now points at https://elsewhere.test instead of ${url}. Check the new address before going on.`,
  })
  await writeAppSetup(slug, manifest)
  // The key ends in a zero-width space, which nobody can see in a text field. It is refused with
  // advice and not sent to the service.
  await expect(save('k3y\u200b')).rejects.toMatchObject({ code: 'BAD_REQUEST', message: expect.stringContaining('Copy the key again') })
  keys.protector.isLocked = true
  await expect(save('k3y')).rejects.toMatchObject({ code: 'BAD_REQUEST' })
  keys.protector.isLocked = false
  // `saveKey` stores the value after all its checks, so none of the three refusals may leave a
  // credential behind.
  expect(apps.getCredential(slug)).toBeUndefined()

  // The API answers 401 to this key. It stays stored, which is why the row has both `needs-key`
  // and `hasCredential`.
  await save('wrong')
  expect((await listedApps()).apps).toMatchObject([{ slug, status: 'needs-key', hasCredential: true }])
  await save('k3y')
  const listed = await listedApps()
  expect(listed).toMatchObject({
    apps: [{ slug, status: 'connected', credentialOrigin: url, authKind: 'bearer', endpoint: url }],
    invalid: [],
  })
  expect(JSON.stringify(listed)).not.toContain('k3y')
  // Just the test's path changes, from `/me` to `/you`. That is enough to give the manifest
  // another hash, so the recorded connection no longer counts as tested.
  await writeAppSetup(slug, { ...manifest, test: { path: '/you', method: 'GET' } })
  expect((await listedApps()).apps[0]?.status).toBe('stale')

  await call(appProcedures.remove, { slug }, { context })
  expect([(await listedApps()).apps, apps.getCredential(slug), readConnection(slug)]).toEqual([[], undefined, undefined])
  // One entry each for the wrong key, the working key and the removal. `toMatchObject` also
  // compares the length of arrays, so the refused saves must have logged nothing.
  const done = ['failed to sign in', 'signed in', 'disconnected'].map((did) => ({ kind: 'app', name: 'Notes', did }))
  expect(await log.read({ since: 0 })).toMatchObject(done)
})

test('an app that the person removes on another computer is disconnected here too, and what its server stored goes to the trash', async () => {
  const disk = createChatDisk()
  openAppsForTest({ ...getWorkspaceConfig(), apps, trashItem: trashIn(disk.root) } as never)
  // A second app with the same package, which shows that the removal touches just the app it
  // names.
  const kept = 'kept-notes'
  for (const each of [slug, kept]) {
    await writeApp({
      slug: each,
      manifest: { type: 'mcp-local', runtime: 'node', package: 'notes', auth: { kind: 'none' } },
      guide: 'x',
      name: each,
    })
    // The hash needn't fit the manifest, because this test reads the stored status and not the
    // listed one.
    recordConnection(each, { status: 'connected', manifestHash: 'x' })
    disk.write(path.join(localServerDir(each), 'data/token'), 'secret')
  }
  // Following begins before the removal below. The function that it returns ends it after the
  // test.
  onTestFinished(followRemovals())

  // A second store on the same place, under a device ID of its own, plays the other computer.
  const elsewhere = await openSyncedStore({ ...currentPlace(), device: newDeviceId(), domain: APPS_DOMAIN, watch: false })
  await elsewhere.apply([{ t: 'del', key: appKey(slug) }])
  // The removal arrives through the synced store at a time that the test can't know, so it polls
  // for up to five seconds.
  await vi.waitFor(() => expect(existsSync(localServerDir(slug))).toBe(false), 5000)
  expect([slug, kept].map((each) => readConnection(each)?.status)).toEqual([undefined, 'connected'])
  expect(existsSync(localServerDir(kept))).toBe(true)
  // The folder was moved and not deleted: its data can still be read in the trash.
  expect(disk.read(path.join(disk.root, 'data-home/Trash/files', slug, 'data/token'))).toBe('secret')
})

test('an app stays as the person left it, even if a slow service is still testing its key', async () => {
  // Holds the open answers to requests with any key but `k3y`, in order of arrival. The test later
  // picks when each is answered and with which status.
  const asked: ((status: number) => void)[] = []
  const http = createServer(({ headers }, response) => {
    const answer = (status: number) => void response.writeHead(status).end()
    if (headers.authorization === 'Bearer k3y') answer(200)
    else asked.push(answer)
  })
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void http.close())
  const origin = `http://127.0.0.1:${(http.address() as AddressInfo).port}`
  await setUp({ type: 'api', url: origin, auth: { kind: 'bearer' }, test: { path: '/me', method: 'GET' } })
  const save = (value: string) => call(appProcedures.saveKey, { slug, origin, value }, { context })

  // Not awaited, since the save can't finish before the test answers its request.
  const first = save('slow')
  // Without this wait, the app could be disconnected before the key's test has begun, and the
  // overlap wouldn't be tested.
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  await call(appProcedures.disconnect, { slug }, { context })
  // The service accepts the key after the person has disconnected. This late success must not
  // bring the connection back.
  asked[0]?.(200)
  await first
  expect(readConnection(slug)).toBeUndefined()

  // Now the reverse: a late failure. `k3y` connects the app while the slow key is still being
  // tested, and the 401 that follows must not undo that.
  const second = save('slow')
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  await save('k3y')
  asked[1]?.(401)
  await second
  expect(readConnection(slug)?.status).toBe('connected')
})

// Declining leaves a record without an approved hash, so the server would need to be allowed
// again. Removing leaves no record at all.
test.each([
  ['decline', { status: 'declined', updatedAt: expect.any(Number) }],
  ['remove', undefined],
] as const)('%s ends a server’s start, which is then neither connected nor allowed', async (letGo, left) => {
  const disk = createChatDisk()
  // This package manager just idles for a second, so the server's start is still under way when
  // the person lets go.
  const pnpmBinPath = disk.write(path.join(disk.root, 'pnpm.cjs'), 'setTimeout(() => {}, 1000)')
  openAppsForTest({ ...getWorkspaceConfig(), apps, nodeExecEnv: {}, pnpmBinPath } as never)
  await setUp({ type: 'mcp-local', runtime: 'node', package: 'notes', auth: { kind: 'none' } })
  // Both texts must equal what the procedure derives from the manifest, or it refuses before it
  // starts anything.
  const asked = { slug, origin: 'node-package:notes', runs: 'the npm package notes' }
  const allowing = call(appProcedures.allowServer, asked, { context })
  // The approval is recorded after the checks and right before the start, so its hash shows that
  // the call has got that far.
  await vi.waitFor(() => expect(readConnection(slug)?.approvedManifestHash).toBeDefined())
  await (letGo === 'remove' ? call(appProcedures.remove, { slug }, { context }) : call(appProcedures.decline, { slug }, { context }))
  // This resolves although the start was cut short: `allowServer` swallows the error once its
  // signal is aborted.
  await allowing
  expect(readConnection(slug)).toEqual(left)
})

test('an app’s page lists its server’s tools, and only runs those that read', async () => {
  const png = { type: 'image' as const, data: 'aGk=', mimeType: 'image/png' }
  const { url } = await startMcpServer({
    tools: [
      { name: 'look', run: () => ({ content: [{ type: 'text', text: 'one' }, png, { type: 'text', text: 'two' }] }) },
      { name: 'send' },
    ],
    // Replaces the server's own tool list, so that `look` declares itself read-only while `send`
    // says nothing about it.
    prepare: (server) =>
      server.setRequestHandler('tools/list', () => ({
        tools: [
          {
            name: 'look',
            annotations: { readOnlyHint: true },
            inputSchema: { type: 'object', properties: { at: { type: ['string', 'null'], enum: ['a'] } }, required: ['at'] },
            // The tool's answers don't match this schema.
            outputSchema: { type: 'object', required: ['at'] },
          },
          { name: 'send', inputSchema: { type: 'object' } },
        ],
      })),
  })
  await setUp({ type: 'mcp', url, auth: { kind: 'none' } })
  // A tool without the hint counts as one that writes. The parameter's type `string` or `null` is
  // shown as plain `string`.
  expect(await call(appProcedures.inspector.tools, { slug }, { context })).toEqual([
    { name: 'look', isRead: true, params: [{ name: 'at', type: 'string', required: true, enum: ['a'] }] },
    { name: 'send', isRead: false, params: [] },
  ])
  const read = (tool: string) => call(appProcedures.inspector.read, { slug, tool, args: {} }, { context })
  // The texts are joined by a line break and the image becomes a data URL. The answer gets through
  // even though it lacks the `at` that the output schema requires.
  expect(await read('look')).toMatchObject({ images: ['data:image/png;base64,aGk='], isError: false, text: 'one\ntwo' })
  // `send` exists but isn't marked as a read, and `gone` isn't in the list. Both get the same
  // refusal.
  for (const tool of ['send', 'gone'])
    await expect(read(tool)).rejects.toMatchObject({ message: `${tool} is not a read the inspector may run.` })

  // The app now needs a key and has none. The failed read also records that, so the list can ask
  // for one.
  await writeAppSetup(slug, { type: 'mcp', url, auth: { kind: 'bearer' } })
  await expect(read('look')).rejects.toMatchObject({ code: 'UNAUTHORIZED' })
  expect(readConnection(slug)?.status).toBe('needs-key')
  await writeAppSetup(slug, { type: 'web', url: 'https://notes.test' })
  await expect(read('look')).rejects.toMatchObject({ code: 'NOT_FOUND', message: 'notes is not an MCP app.' })
})

test('a service from the directory is set up once, and again for another account once it is connected', async () => {
  const set = () => call(appProcedures.setUp, { slug: 'notion' }, { context })
  // The second call finds the app that isn't connected yet and returns it, so a repeated click
  // makes no duplicate.
  expect([await set(), await set()]).toEqual([
    { kind: 'set-up', slug: 'notion' },
    { kind: 'set-up', slug: 'notion' },
  ])
  const [app] = (await listedApps()).apps
  expect(app).toMatchObject({ slug: 'notion', status: 'needs-sign-in', service: 'notion' })
  // Written straight into the store, in place of a real sign-in. From here on, the same request
  // means another account and gets the next free slug.
  apps.connections.set('notion', { status: 'connected', connectedAt: 1, updatedAt: 1 })
  expect(await set()).toEqual({ kind: 'set-up', slug: 'notion-2' })
  // The directory has no such service, so nothing is set up and the answer hands the task to an
  // agent.
  expect(await call(appProcedures.setUp, { slug: 'unheard-of' }, { context })).toEqual({ kind: 'needs-agent' })
})

test('a website that the browser can be signed in to only once gets no second app, unless it has addresses for its accounts', async () => {
  const set = (service: string) => call(appProcedures.setUp, { slug: service }, { context })
  for (const service of ['gmail', 'slack']) {
    await set(service)
    apps.connections.set(service, { status: 'connected', connectedAt: 1, updatedAt: 1 })
  }
  // Both apps are connected by now. `gmail` has addresses for its accounts and gets a second app,
  // while `slack` has none.
  expect([await set('gmail'), await set('slack')]).toEqual([{ kind: 'set-up', slug: 'gmail-2' }, { kind: 'only-one' }])
})

test('what an agent said about an account ends with the key, while the person’s own name for it stays', async () => {
  const url = await startApi()
  await setUp({ type: 'api', url, auth: { kind: 'bearer' }, test: { path: '/me', method: 'GET' } })
  const save = (value: string) => call(appProcedures.saveKey, { slug, origin: url, value }, { context })
  // The name and standing as agents see them, which differ from the row that windows get.
  const told = async () => (await appsForSessions.listApps()).apps.map(({ account, standing }) => [account, standing])
  await save('k3y')
  await runAccount({ app: slug, account: 'anna@post.test' }, 'chat')
  // The person hasn't named the account yet, so the list falls back to what the agent said.
  expect((await listedApps()).apps[0]?.account).toBe('anna@post.test')
  await call(appProcedures.nameAccount, { slug, account: 'Private' }, { context })
  expect(await told()).toEqual([['Private', 'connected as anna@post.test']])
  // Saving the same key again keeps the account, because `saveKey` clears it just when the value
  // differs from the stored one.
  await save('k3y')
  expect(await told()).toEqual([['Private', 'connected as anna@post.test']])
  // Two changes of key: the first clears the agent's account, and going back to `k3y` doesn't
  // restore it, since the new sign-in could belong to someone else.
  await save('wrong')
  await save('k3y')
  expect(await told()).toEqual([['Private', 'connected']])
  expect((await listedApps()).apps[0]?.account).toBe('Private')
  await call(appProcedures.disconnect, { slug }, { context })
  // Without a connection there is no account to describe, so the agent's statement is refused.
  await expect(runAccount({ app: slug, account: 'anna@post.test' }, 'chat')).rejects.toThrow('not connected')
})

test('a web app opens at its account’s own address as long as its email address is known', async () => {
  await writeApp({ slug, name: 'Post', guide: '', manifest: { type: 'web', url: 'https://mail.google.com', service: 'gmail' } })
  const [before] = (await listedApps()).apps
  // Confirming requires the origin that the list showed, as the page would send it.
  await call(appProcedures.confirmWebSignIn, { slug, origin: before?.credentialOrigin ?? '' }, { context })
  const homeAs = async (account: string) => {
    await call(appProcedures.nameAccount, { slug, account }, { context })
    return (await listedApps()).apps.map(({ home, status }) => [home, status])
  }
  // `&` and `@` are encoded as `%26` and `%40`. A bare `&` would end the `authuser` value after
  // `r`.
  const [home, own] = ['https://mail.google.com', 'https://mail.google.com/mail/?authuser=r%26b%40post.test']
  // `Private` is a name and not an email address, so the general address stays. The status remains
  // `connected` through all three names, so naming an account doesn't call for another sign-in.
  expect(await homeAs('Private')).toEqual([[home, 'connected']])
  expect(await homeAs('r&b@post.test')).toEqual([[own, 'connected']])
  expect(await homeAs('')).toEqual([[home, 'connected']])
  // The manifest itself now holds one account's address, but no account is known, so `home` goes
  // back to the general one.
  await writeAppSetup(slug, { type: 'web', url: own, service: 'gmail' })
  expect((await listedApps()).apps[0]?.home).toBe(home)
})
