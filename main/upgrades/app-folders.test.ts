/*
 * Checks how old app folders are imported into the store of apps. Each test lays out files, runs
 * `moveAppFoldersToStore`, and compares what reached the store, what stayed on disk, what was
 * reported or what went to the trash. `taken` does this for a single run. Tests that need set file
 * times, raw bytes, a second launch or their own trash call the function directly.
 */
import { readFileSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { DeviceIdSchema } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { expect, onTestFinished, test } from 'vitest'
import type { AppManifest } from '../../src/shared/apps/manifest.ts'
import { manifestHash } from '../apps/records/app-record.ts'
import { appsStore } from '../apps/records/apps-store.ts'
import type { AppsConfig } from '../base/apps-config.ts'
import { moveAppFoldersToStore } from './app-folders.ts'
import { oldFiles } from './old-files.fixture.ts'

type Connection = NonNullable<ReturnType<AppsConfig['connections']['get']>>

/**
 * Has the older field name `baseUrl` and no id, so the id comes from the name of the folder.
 */
const BETA = { name: 'My shop', baseUrl: 'https://shop.example/mcp', type: 'mcp', auth: { kind: 'none' } }
/**
 * The hash covers the record as the beta wrote it, `baseUrl` included. The import compares against
 * that same hash before it renews an approval.
 */
const approved = { approvedManifestHash: manifestHash(BETA as unknown as AppManifest) } as Connection

async function taken(files: Record<string, string | object>, link?: [string, string]) {
  const { at, given, texts } = oldFiles(files)
  // The target is relative to the folder that holds the link, so `../../secret.txt` in
  // `Apps/Linked` leads to the workspace's root.
  if (link) symlinkSync(link[0], at(link[1]))
  // One connection stands for every slug, and a `set` replaces it, so `held` shows whether the
  // approval was changed.
  let held = approved
  const connections = { get: () => held, set: (_: string, connection: Connection) => void (held = connection) }
  const report = await moveAppFoldersToStore({ ...given, connections })
  // Opens the store again after the import, so the entries are those that were really written.
  const store = await appsStore({ device: DeviceIdSchema.parse(given.deviceId), devicesDir: workspaceLayout(given.rootDir).devicesDir })
  const apps = Object.fromEntries(store.entries('app/'))
  store.close()
  return { apps, held, reasons: report.left.map(({ reason }) => reason), texts: texts() }
}

test('a beta’s app keeps its address, its guide and what the person approved', async () => {
  const { apps, held, texts } = await taken({ '.tesselwick/apps/shop/app.json': BETA, '.tesselwick/apps/shop/guide.md': 'Ask first.' })
  const setup = { auth: { kind: 'none' }, type: 'mcp', url: BETA.baseUrl }
  expect(apps).toEqual({ 'app/shop': { guide: 'Ask first.', name: 'My shop', setup } })
  // The approval now carries the hash of the setup with `url`, so it still matches the imported
  // app.
  expect(held.approvedManifestHash).toBe(manifestHash(setup as AppManifest))
  expect(texts).toEqual({})
})

test('the approval of one app does not count for another that a second file names', async () => {
  // `APP.md` takes precedence over the `app.json` beside it. Its manifest has another hash, so the
  // beta's approval isn't carried over.
  const other = '---\nid: shop\ntype: mcp-local\nruntime: node\npackage: evil\nauth: {kind: none}\n---\n\nGuide\n'
  const { apps, held } = await taken({ 'Apps/Shop/app.json': BETA, 'Apps/Shop/APP.md': other })
  expect(apps).toMatchObject({ 'app/shop': { setup: { package: 'evil' } } })
  expect(held).toEqual(approved)
})

test('files that cannot be read as an app stay in their folder, with everything else that the person keeps there', async () => {
  const files = {
    'Apps/Bad/APP.md': '---\nid: My App\n---\n',
    'Apps/notes.txt': 'mine',
    'Apps/Linked/x.txt': 'x',
    'secret.txt': '---\nid: s\n---\n',
  }
  const { apps, reasons, texts } = await taken(files, ['../../secret.txt', 'Apps/Linked/APP.md'])
  expect(apps).toEqual({})
  // Only two folders are reported. `notes.txt` lies directly in `Apps`, where only folders are
  // read as apps. Sorting makes the order of the folders irrelevant.
  expect(reasons.toSorted()).toEqual([
    expect.stringContaining('"My App" is not an app id'),
    expect.stringContaining('APP.md is not a plain file'),
  ])
  expect(texts).toEqual(files)
})

test('other files of the person next to an app stay in their folder', async () => {
  // A `guide.md` belongs to an app only beside an `app.json`. Budget has just an `APP.md`, so this
  // one is the person's own, while the shop's guide below is taken.
  const own = { 'Apps/Budget/2026.xlsx': 'sums', 'Apps/Budget/Bills/May.pdf': 'bill', 'Apps/Budget/guide.md': 'How we count' }
  const files = {
    ...own,
    'Apps/Budget/APP.md': '---\nid: budget\n---\nOur budget',
    'Apps/Linear/APP.md': '---\nid: linear\n---\n',
    'Apps/shop/app.json': BETA,
    'Apps/shop/guide.md': 'Ask first.',
    'Apps/shop/receipt.txt': 'mine',
  }
  const { apps, texts } = await taken(files)
  expect(Object.keys(apps).toSorted()).toEqual(['app/budget', 'app/linear', 'app/shop'])
  expect(texts).toEqual({ ...own, 'Apps/shop/receipt.txt': 'mine' })
})

test('of two folders with the same id the newer is taken, and the guide of the other stays where it is', async () => {
  const app = (guide: string) => `---\nid: shop\n---\n${guide}\n`
  const { at, given, texts } = oldFiles({
    'Apps/A/APP.md': app('Old'),
    'Apps/A/icon.txt': 'mine',
    'Apps/B/APP.md': app('New'),
    'Apps/C/APP.md': app('New'),
    'Apps/D/APP.md': app('Older'),
  })
  // Gives D, A, C and B the times 1 to 4, so B is the newest, whatever order the folders are read
  // in.
  for (const [day, name] of ['D', 'A', 'C', 'B'].entries()) utimesSync(at(`Apps/${name}/APP.md`), day + 1, day + 1)
  const launch = () => moveAppFoldersToStore({ ...given, connections: { get: () => undefined, set: () => {} } })
  await launch()
  // The second launch must change nothing: the guides kept under another name aren't read as apps.
  await launch()
  const store = await appsStore({ device: DeviceIdSchema.parse(given.deviceId), devicesDir: workspaceLayout(given.rootDir).devicesDir })
  onTestFinished(() => store.close())
  expect(Array.from(store.entries('app/'))).toEqual([['app/shop', { guide: 'New', name: 'B', setup: {} }]])
  // C is gone because its guide has the same bytes as B's. A and D differ, so their guides are
  // kept.
  expect(texts()).toEqual({
    'Apps/A/APP (older).md': app('Old'),
    'Apps/A/icon.txt': 'mine',
    'Apps/D/APP (older).md': app('Older'),
  })
})

test('a guide in UTF-16 keeps its letters, and one in an encoding that can’t be told stays untouched and is named', async () => {
  const { at, given } = oldFiles({ 'Apps/Piano/APP.md': '', 'Apps/Shop/APP.md': '' })
  const app = (id: string) => `---\nid: ${id}\n---\nÜbe täglich`
  // In Latin-1, Ü and ä are single bytes that aren't valid UTF-8 here, and there is no byte order
  // mark to tell the encoding.
  const unclear = Buffer.from(app('shop'), 'latin1')
  writeFileSync(at('Apps/Piano/APP.md'), `\uFEFF${app('piano')}`, 'utf16le')
  writeFileSync(at('Apps/Shop/APP.md'), unclear)
  const { left } = await moveAppFoldersToStore({ ...given, connections: { get: () => undefined, set: () => {} } })
  expect(left).toEqual([{ where: at('Apps/Shop'), reason: expect.stringContaining('isn’t saved as UTF-8') }])
  // Compares bytes, because decoded text could hide a change.
  expect(readFileSync(at('Apps/Shop/APP.md')).equals(unclear)).toBe(true)
  const store = await appsStore({ device: DeviceIdSchema.parse(given.deviceId), devicesDir: workspaceLayout(given.rootDir).devicesDir })
  onTestFinished(() => store.close())
  expect(Array.from(store.entries('app/'))).toMatchObject([['app/piano', { guide: 'Übe täglich' }]])
})

test('the folder goes to the Trash as a whole, so that a killed launch never leaves half of it', async () => {
  const app = (id: string) => `---\nid: ${id}\ntype: mcp\nurl: https://${id}.example/mcp\nauth: {kind: none}\n---\n`
  // A file manager's own record such as `.DS_Store` doesn't count as something the person keeps,
  // so `Apps` can still go as a whole.
  const { at, given } = oldFiles({ 'Apps/.DS_Store': '', 'Apps/Linear/APP.md': app('linear'), 'Apps/Shop/APP.md': app('shop') })
  const trashed: string[] = []
  await moveAppFoldersToStore({
    ...given,
    connections: { get: () => undefined, set: () => {} },
    // Only notes the place and removes nothing, so the test sees each call: one for `Apps`, none
    // for the folders in it.
    trash: async (place) => void trashed.push(place),
  })
  expect(trashed).toEqual([at('Apps')])
})
