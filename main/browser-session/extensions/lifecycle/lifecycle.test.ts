/*
 * Takes extensions through adding, loading, updating, turning off and removal, with signed
 * packages and an in-memory browser. `newComputer` holds what outlasts a restart: the folder on
 * disk, the unpinned ids, the store's offer and the desktop app's answer. Each `start` puts a new
 * browser and new records on top of these, so a second `start` in a test acts as a restart, and
 * whatever it still knows must have been saved. The tests compare the list with the version
 * folders, the records and what the browser was told on loading.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryExtensions } from '@tesselwick/desktop/memory/memory-extensions.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ExtensionConnection } from '../../../../src/shared/browser/extensions.ts'
import { publisher } from '../../../base/publisher.ts'
import { developer, idOf, makePackage, storeKey } from '../packages/signed-package.fixture.ts'
import { verifyPackage } from '../packages/verify-package.ts'
import { createWebStore, type WebStore } from '../packages/web-store.ts'
import { createBrowserExtensions } from './lifecycle.ts'
import { createExtensionRecords } from './records.ts'

const ID = idOf(developer)
const SITE = { host_permissions: ['https://a.test/*'] }
/**
 * The same access as `SITE` asks for, in the form in which the person agrees to it. `MORE` goes
 * beyond it by `b.test`.
 */
const AGREED = { origins: ['https://a.test/*'], permissions: [] }
const MORE = { host_permissions: ['https://a.test/*', 'https://b.test/*'] }

/**
 * Makes one version in the three forms that the tests need: the bytes that the store serves, the
 * entry under which it names them, and the verified package that can be added. `fields` replaces
 * `SITE` as a whole, so a caller that passes only `permissions` gets a package without any sites.
 */
async function packed(version: string, fields: object = SITE) {
  const manifest = { name: 'Notes', description: `Version ${version}`, version, manifest_version: 3, ...fields }
  const { bytes, named } = await makePackage({ files: { 'manifest.json': JSON.stringify(manifest) } })
  return { bytes, named: { ...named, version }, checked: await verifyPackage(bytes, named, storeKey) }
}

function newComputer() {
  const folder = mkdtempSync(path.join(tmpdir(), 'extension-lifecycle-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const extensionsDir = path.join(folder, 'extensions')
  // A test publishes a version by setting the first entry. The store reads the list on each call,
  // so this also works after the app has started.
  const offered: Awaited<ReturnType<typeof packed>>[] = []
  // Only the download and the search for packages are replaced. The rest is the real web store,
  // with the test's own store key.
  const webStore: WebStore = {
    ...createWebStore({ browserVersion: () => '1', storeKey, fetch: async () => new Response(offered[0]?.bytes) }),
    fetchStorePackages: async (ids) => offered.map(({ named }) => named).filter(({ id }) => ids.includes(id)),
  }
  // These two live outside `start`, so that a restart doesn't reset them.
  let unpinned: readonly string[] = []
  let answer: ExtensionConnection = 'refused'

  /** Starts the app: no extension is loaded, and nothing is in memory. */
  function start({ isOff = false } = {}) {
    const browser = createMemoryExtensions()
    const broken = new Set<string>()
    const told: unknown[] = []
    // Bound before `load` is replaced below, since the replacement would otherwise call itself
    // without end.
    const load = browser.load.bind(browser)
    browser.load = async (at, options) => {
      // Versions are marked as broken by the name of their folder, such as `1.1_0`. This throws
      // before anything is noted, so `told` has only the loads that were passed on to the browser.
      if (broken.has(path.basename(at))) throw new Error('The manifest is broken')
      told.push(options?.installed)
      return load(at, options)
    }
    const records = createExtensionRecords(folder)
    const onAllowed = vi.fn<() => void>()
    const extensions = createBrowserExtensions({
      // Without a browser, extensions count as off.
      browser: () => (isOff ? undefined : browser),
      desktopApps: {
        checkExtensionConnection: async () => answer,
        desktopAppOf: () => ({ name: 'Vault' }),
        openDesktopApp: async () => {},
      },
      extensionsDir,
      onAllowed,
      records,
      unpinned: { get: () => unpinned, set: (ids) => void (unpinned = ids) },
      webStore,
    })
    // A short form of the list for comparisons: version, whether it is on, and the lines about new
    // permissions, which are undefined while no update waits for the person.
    const listed = async () =>
      (await extensions.listBrowserExtensions()).map(({ enabled, update, version }) => [version, enabled, update?.lines])
    return { ...extensions, broken, browser, listed, onAllowed, records, told }
  }
  return { answerAs: (as: ExtensionConnection) => void (answer = as), extensionsDir, folder, offered, start }
}

const versionsIn = (extensionsDir: string) => readdirSync(path.join(extensionsDir, ID)).toSorted()

test('an added extension runs at once and after each start, until it is turned off', async () => {
  const { start } = newComputer()
  const first = start()
  await first.addBrowserExtension(ID, (await packed('1.0')).checked, AGREED)
  expect(await first.listBrowserExtensions()).toEqual([
    {
      id: ID,
      name: 'Notes',
      description: 'Version 1.0',
      icon: null,
      enabled: true,
      version: '1.0',
      pinned: true,
      update: null,
      refusal: null,
      connection: 'refused',
      desktopApp: { name: 'Vault' },
    },
  ])
  expect(first.onAllowed).toHaveBeenCalledOnce()
  const second = start()
  await second.loadInstalled()
  expect(await second.listed()).toEqual([['1.0', true, undefined]])
  // The reason `install` is given only when the extension is added. A later start passes null, so
  // the extension isn't told again that it is new.
  expect([first.told, second.told]).toEqual([[{ reason: 'install' }], [null]])
  expect(second.onAllowed).not.toHaveBeenCalled()
  await second.setBrowserExtensionEnabled(ID, false)
  // The browser and the records are new here, so the extension can only be off because that was
  // saved.
  const third = start()
  await third.loadInstalled()
  expect(await third.listed()).toEqual([['1.0', false, undefined]])
  await third.setBrowserExtensionEnabled(ID, true)
  expect(await third.listed()).toEqual([['1.0', true, undefined]])
})

test('an extension that wants the developer tools is not added, and one that is there already stays off and says why', async () => {
  const { extensionsDir, start } = newComputer()
  const first = start()
  const DEBUGGER = { permissions: ['debugger'] }
  await expect(first.addBrowserExtension(ID, (await packed('1.0', DEBUGGER)).checked, AGREED)).rejects.toThrow('developer tools')
  await first.addBrowserExtension(ID, (await packed('1.0')).checked, AGREED)
  const manifest = path.join(extensionsDir, ID, versionsIn(extensionsDir)[0], 'manifest.json')
  // Adding such a package is refused, so the permission is written into the installed manifest
  // instead. This leaves an extension that was added earlier and is no longer acceptable.
  writeFileSync(manifest, JSON.stringify({ ...JSON.parse(readFileSync(manifest, 'utf8')), ...DEBUGGER }))
  const next = start()
  await next.loadInstalled()
  expect(await next.listBrowserExtensions()).toMatchObject([{ enabled: false, refusal: expect.stringContaining('developer tools') }])
})

test('a package that needs more permissions than its store page says is refused, and nothing is added', async () => {
  const { extensionsDir, start } = newComputer()
  const app = start()
  await expect(app.addBrowserExtension(ID, (await packed('1.0', MORE)).checked, AGREED)).rejects.toThrow('more than its store page said')
  // The refusal comes before anything is written: not even the folder for extensions exists.
  expect([existsSync(extensionsDir), await app.listBrowserExtensions()]).toEqual([false, []])
})

test('an extension is updated once it is idle, and an update that needs more permissions waits for the person', async () => {
  const { extensionsDir, offered, start } = newComputer()
  const app = start()
  await app.addBrowserExtension(ID, (await packed('1.0')).checked, AGREED)
  offered[0] = await packed('1.1')
  await app.downloadUpdates()
  // A busy extension keeps its version, although 1.1 has already been downloaded.
  app.browser.setIdle(ID, false)
  await app.applyReadyUpdates()
  expect(await app.listed()).toEqual([['1.0', true, undefined]])
  app.browser.setIdle(ID, true)
  // Two calls at once must still end in a single update from 1.0 to 1.1, with the old version's
  // folder gone.
  await Promise.all([app.applyReadyUpdates(), app.applyReadyUpdates()])
  expect(await app.listed()).toEqual([['1.1', true, undefined]])
  expect([app.told.at(-1), versionsIn(extensionsDir)]).toEqual([{ reason: 'update', previousVersion: '1.0' }, ['1.1_0']])

  offered[0] = await packed('2.0', MORE)
  await app.downloadUpdates()
  await app.applyReadyUpdates()
  expect(await app.listed()).toEqual([['1.1', true, ['Read and change what you see on b.test']]])
  // The person agrees to one particular version. Naming another than the waiting 2.0 must fail, or
  // they could accept permissions that they were not shown.
  await expect(app.acceptExtensionUpdate(ID, '1.1')).rejects.toThrow('a different version is waiting')
  // 1.5 is newer than the running 1.1 but older than the waiting 2.0, so it must not take the
  // place of 2.0.
  offered[0] = await packed('1.5')
  await app.downloadUpdates()
  expect(versionsIn(extensionsDir)).toEqual(['1.1_0', '2.0_0'])
  // Accepting applies the update at once, without another call to `applyReadyUpdates`.
  await app.acceptExtensionUpdate(ID, '2.0')
  expect([await app.listed(), versionsIn(extensionsDir)]).toEqual([[['2.0', true, undefined]], ['2.0_0']])
})

test('a version that does not load is replaced by the previous one, until the person turns the extension on again', async () => {
  const { extensionsDir, offered, start } = newComputer()
  const app = start()
  await app.addBrowserExtension(ID, (await packed('1.0')).checked, AGREED)
  offered[0] = await packed('1.1')
  await app.downloadUpdates()
  app.broken.add('1.1_0')
  await app.applyReadyUpdates()
  // The second call must not switch to the broken version again. Its folder stays beside that of
  // 1.0, because turning the extension off and on below gives it another try.
  await app.applyReadyUpdates()
  expect([await app.listed(), app.records.extensionRecord(ID)?.version, versionsIn(extensionsDir)]).toEqual([[['1.0', true, undefined]], '1.0', ['1.0_0', '1.1_0']]) // prettier-ignore
  app.broken.clear()
  await app.setBrowserExtensionEnabled(ID, false)
  await app.setBrowserExtensionEnabled(ID, true)
  expect(await app.listed()).toEqual([['1.1', true, undefined]])
})

test('after its records are damaged, an extension stays off until the person turns it on', async () => {
  const { extensionsDir, folder, start } = newComputer()
  await start().addBrowserExtension(ID, (await packed('1.0')).checked, AGREED)
  const file = path.join(folder, 'browser-extensions.json')
  // The first text is not JSON at all. The second can be parsed, but has a number where a record
  // belongs.
  for (const damage of ['{', '{"extensions":{"a":7}}']) {
    writeFileSync(file, damage)
    // The second start checks that the first one didn't repair the file in a way that turns the
    // extension back on.
    for (const _ of [1, 2]) {
      const app = start()
      await app.loadInstalled()
      expect(await app.listed()).toEqual([['1.0', false, undefined]])
    }
    const kept = readdirSync(folder).filter((name) => name.startsWith('browser-extensions.json'))
    // The damaged text must survive in some file of that name. White space is ignored, and the
    // closing braces are cut off, so `{"extensions":{"a":7` is also found where more entries
    // follow it.
    expect(kept.some((name) => readFileSync(path.join(folder, name), 'utf8').replace(/\s/g, '').includes(damage.slice(0, -2)))).toBe(true)
  }
  const other = start()
  writeFileSync(file, '{')
  // Saving a record for another extension over the damaged file must not hide the damage: this one
  // still has to stay off.
  other.records.updateExtensionRecord('b'.repeat(32), { disabled: true })
  const last = start()
  await last.loadInstalled()
  expect(await last.listed()).toEqual([['1.0', false, undefined]])
  await last.setBrowserExtensionEnabled(ID, true)
  const next = start()
  await next.loadInstalled()
  expect(await next.listed()).toEqual([['1.0', true, undefined]])
  // A missing file is treated differently from a damaged one. The extension runs, and the access
  // that it requires is known again without a record.
  rmSync(file)
  const unknown = start()
  await unknown.loadInstalled()
  expect([await unknown.listed(), unknown.records.requiredAccess(ID)]).toEqual([[['1.0', true, undefined]], AGREED])
  expect(versionsIn(extensionsDir)).toEqual(['1.0_0'])
})

test('a removed extension leaves nothing, and removing it again does nothing', async () => {
  const { extensionsDir, start } = newComputer()
  const app = start()
  await app.addBrowserExtension(ID, (await packed('1.0')).checked, AGREED)
  app.setBrowserExtensionPinned(ID, false)
  // Unpinning twice must give the same result as doing it once.
  app.setBrowserExtensionPinned(ID, false)
  expect((await app.listBrowserExtensions())[0]?.pinned).toBe(false)
  // The browser deletes the extension's data, whether the extension is running or not.
  await app.setBrowserExtensionEnabled(ID, false)
  await app.removeBrowserExtension(ID)
  // The exact order matters: `unload` comes from turning the extension off, and `remove` still has
  // to reach the browser after that.
  expect(app.browser.done.map(({ what }) => what)).toEqual(['load', 'unload', 'remove'])
  expect([readdirSync(extensionsDir), await app.listed(), app.records.extensionRecord(ID)]).toEqual([[], [], undefined])
  const told = vi.fn<() => void>()
  // Subscribed only after the first removal, so that just the second one could be heard. The
  // publisher is shared between tests, so the subscription has to end with this one.
  onTestFinished(publisher.subscribe('browser.extensions-changed', told))
  await app.removeBrowserExtension(ID)
  expect(told).not.toHaveBeenCalled()
})

test('windows are told when a desktop app changes its mind', async () => {
  const { answerAs, start } = newComputer()
  const app = start()
  await app.addBrowserExtension(ID, (await packed('1.0')).checked, AGREED)
  // Settles the first answer, `refused`, before anyone listens. Of the two checks that follow,
  // only the one with a changed answer may tell the windows.
  await app.recheckExtensionConnections()
  const told = vi.fn<() => void>()
  onTestFinished(publisher.subscribe('browser.extensions-changed', told))
  await app.recheckExtensionConnections()
  answerAs('connected')
  await app.recheckExtensionConnections()
  expect([told.mock.calls.length, (await app.listBrowserExtensions())[0]?.connection]).toEqual([1, 'connected'])
})

test('while extensions are off, the list is empty and changes do nothing', async () => {
  const { extensionsDir, start } = newComputer()
  const { checked } = await packed('1.0')
  await start().addBrowserExtension(ID, checked, AGREED)
  // Uses the same folder, so the extension is installed but there is no browser to run it.
  const off = start({ isOff: true })
  await off.loadInstalled()
  await off.setBrowserExtensionEnabled(ID, false)
  await off.removeBrowserExtension(ID)
  await off.applyReadyUpdates()
  await expect(off.addBrowserExtension(ID, checked, AGREED)).rejects.toThrow('extensions are off')
  // The folder is still there and `disabled` is still false, so neither the removal nor the
  // turning off left a trace for the next start.
  expect([await off.listBrowserExtensions(), versionsIn(extensionsDir), off.records.extensionRecord(ID)?.disabled]).toEqual([
    [],
    ['1.0_0'],
    false,
  ])
})
